import { pathParts } from './places/place.ts';

/** Keys come from other devices. Names that begin with "sync." belong to the data file and its helpers. */
export function readObjectKey(key: string): string {
  const parts = pathParts(key.trim().replaceAll('\\', '/')).filter((part) => part !== '.');
  const isOurs = parts.length === 1 && parts[0]?.toLowerCase().startsWith('sync.');
  // A line break would end a command of FTP.
  const isUnsafe = parts.includes('..') || parts.some((part) => /\p{Cc}/u.test(part));
  if (parts.length === 0 || isOurs || isUnsafe) throw new Error('This is no name for a synced picture.');
  return parts.join('/');
}
