// Earlier versions stored secrets in clear behind this mark. They are still read, and sealed when the database opens.

const mark = 'plain:v1:';

export const isPlaintextSecret = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(mark);

/** Undefined for anything without the mark. */
export const decodePlaintextSecret = (value: unknown): string | undefined =>
  isPlaintextSecret(value) ? value.slice(mark.length) : undefined;
