import type { Listenable, Unlisten } from '#contract/listen.ts';

export interface EventChannels<Events> extends Listenable<Events> {
  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void;
}

export function createEventChannels<Events>(): EventChannels<Events> {
  const listeners = new Map<keyof Events, Set<{ hear: (event: never) => void }>>();
  return {
    listen(name, hear): Unlisten {
      // An object of its own for each subscription: the same function may listen twice.
      const listener = { hear };
      const channel = listeners.get(name) ?? new Set();
      listeners.set(name, channel.add(listener));
      return () => channel.delete(listener);
    },
    emit(name, event) {
      for (const { hear } of listeners.get(name) ?? []) (hear as (event: unknown) => void)(event);
    },
  };
}
