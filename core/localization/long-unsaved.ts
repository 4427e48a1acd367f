import { localeFormat } from './locale-format.ts';

const day = 24 * 3_600_000;

/** The day from which on a text is unsaved. Null for one that its user still knows of. Takes milliseconds since 1970. */
export const longUnsaved = (since: number | null): string | null =>
  since !== null && Date.now() - since > day
    ? localeFormat.formatDateTime(since, { dateStyle: 'medium' })
    : null;
