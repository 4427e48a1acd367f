/** For what was stored or received, and may be anything: an object that is no list. */
export const isPlainRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** A copy; empty for anything else. */
export const asPlainRecord = (value: unknown): Record<string, unknown> =>
  isPlainRecord(value) ? { ...value } : {};
