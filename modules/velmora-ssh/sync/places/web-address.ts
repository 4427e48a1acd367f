/** What the user typed, without a slash at its end. Messages never repeat it: it may hold a login. */
export function readWebAddress(text: string, what: string): URL {
  const url = URL.parse(text.trim().replace(/\/+$/, ''));
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`${what} must begin with https://.`);
  if (url.username || url.password) {
    throw new Error(`${what} holds a login. Enter the user name and password in their own fields.`);
  }
  if (url.search || url.hash) throw new Error(`${what} must end with its path.`);
  return url;
}

export const textOf = (url: URL): string => url.href.replace(/\/+$/, '');
