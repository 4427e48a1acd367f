import type { Unlisten } from '#contract/listen.ts';
import { reportError } from './errors/report-error.ts';

/** Tells that something has happened. A listener that is given twice is called once; one that fails stops no other. */
export interface Signal {
  listen(listener: () => void): Unlisten;
  emit(): void;
}

export function createSignal(): Signal {
  const listeners = new Set<() => void>();
  return {
    listen(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    emit() {
      for (const listener of listeners) {
        try {
          listener();
        } catch (error) {
          reportError(error);
        }
      }
    },
  };
}
