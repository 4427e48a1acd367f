import type { Host } from '#core/hosts/host.ts';
import { createObserved } from '#platform/observed.ts';

/** The host that was saved last, until the list has shown where it is. */
export const justSaved = createObserved<Host | null>(null);
