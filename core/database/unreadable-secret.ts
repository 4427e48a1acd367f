export const isUnreadable = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && error.code === 'secret_unreadable';

/** For what can do without it, such as a login that then asks. */
export function unlessUnreadable(error: unknown): null {
  if (!isUnreadable(error)) throw error;
  return null;
}
