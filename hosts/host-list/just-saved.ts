import { createObserved } from '#platform/observed.ts';

/** Id of the host that was saved last, until the list has shown where it is. */
export const justSaved = createObserved<string | null>(null);
