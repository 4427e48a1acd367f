import type { Clipboard } from '#contract/platform.ts';

/** A browser can't mark a text as sensitive. */
export const browserClipboard: Clipboard = { write: (text) => navigator.clipboard.writeText(text) };
