/** Errors come from everywhere, so nothing about their shape is taken for granted. */
export type ErrorField = 'code' | 'name' | 'message' | 'status' | 'statusCode';

/** Causes may refer to each other. */
export const deepestCause = 6;

/** Texts and numbers count, anything else reads as empty. */
export function errorField(error: unknown, field: ErrorField): string {
  const value = member(error, field);
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** What names the reason apart from the message: codes, and names such as "ENOENT" in place of "TypeError". */
export function reasonOf(error: unknown): string {
  const name = errorField(error, 'name');
  return [
    errorField(error, 'code'),
    /Error$/.test(name) ? '' : name,
    errorField(member(error, 'details'), 'code'),
  ]
    .filter(Boolean)
    .join(' ');
}

export function member(error: unknown, name: string): unknown {
  if (typeof error !== 'object' || error === null) return undefined;
  try {
    return (error as Record<string, unknown>)[name];
  } catch {
    return undefined;
  }
}

export function rawErrorMessage(error: unknown): string {
  const message = typeof error === 'string' ? error : member(error, 'message');
  return typeof message === 'string' ? message : '';
}

/** The error, its cause, the cause's cause and so on. */
export function causeChain(error: unknown): unknown[] {
  const chain: unknown[] = [];
  let next = error;
  while (next !== undefined && next !== null && chain.length < deepestCause && !chain.includes(next)) {
    chain.push(next);
    next = member(next, 'cause');
  }
  return chain;
}
