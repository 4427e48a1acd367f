import type { Observed } from '#contract/listen.ts';

export interface Changeable<Value> extends Observed<Value> {
  set(value: Value): void;
}

export function createObserved<Value>(value: Value): Changeable<Value> {
  const listeners = new Set<{ tell: (value: Value) => void }>();
  return {
    get: () => value,
    set(next) {
      if (Object.is(next, value)) return;
      value = next;
      for (const { tell } of [...listeners]) {
        // A listener has set a newer value, and all have heard of that one.
        if (!Object.is(next, value)) return;
        tell(next);
      }
    },
    listen(tell) {
      // An entry of its own: the same function may listen twice.
      const entry = { tell };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
  };
}

/** A part of an observed value. It reports only its own changes. */
export function observePart<Whole, Part>(
  whole: Observed<Whole>,
  pick: (whole: Whole) => Part,
): Observed<Part> {
  return {
    get: () => pick(whole.get()),
    listen(listener) {
      let last = pick(whole.get());
      return whole.listen((changed) => {
        const part = pick(changed);
        if (Object.is(part, last)) return;
        last = part;
        listener(part);
      });
    },
  };
}
