import { namedFailure } from '#contract/failure.ts';
/** What the user typed, without a slash at its end. Messages never repeat it: it may hold a login. */
export function readWebAddress(text: string): URL {
  const url = URL.parse(text.trim().replace(/\/+$/, ''));
  if (!url || !/^https?:$/.test(url.protocol)) throw namedFailure('address_incomplete');
  if (url.username || url.password) throw namedFailure('address_with_login');
  if (url.search || url.hash) throw namedFailure('address_with_query');
  return url;
}

export const textOf = (url: URL): string => url.href.replace(/\/+$/, '');
