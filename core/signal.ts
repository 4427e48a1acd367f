import type { Unlisten } from '#contract/listen.ts';
import { reportError } from './errors/report-error.ts';

/** Tells that something has happened. A listener that is given twice is called once; one that fails stops no other. */
export interface Signal<News = void> {
  listen(listener: (news: News) => void): Unlisten;
  emit(news: News): void;
}

export function createSignal<News = void>(): Signal<News> {
  const listeners = new Set<(news: News) => void>();
  return {
    listen(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    emit(news) {
      for (const listener of listeners) {
        try {
          listener(news);
        } catch (error) {
          reportError(error);
        }
      }
    },
  };
}
