/** At the moment, or for ever. */
export const isUnreadable = (error: unknown): boolean =>
  isSecretLost(error) || (error instanceof Error && 'code' in error && error.code === 'secret_unreadable');

export const isSecretLost = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'secret_lost';

/** For what can do without it, such as a login that then asks. */
export function unlessUnreadable(error: unknown): null {
  if (!isUnreadable(error)) throw error;
  return null;
}
