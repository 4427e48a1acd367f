// What the page has to know before its first paint. The browser's storage is cleared when the host has started anew;
// cookies stay. Programs at other ports see them too.

const year = 31_536_000;

export const readCookie = (name: string): string | null =>
  document.cookie
    .split('; ')
    .find((cookie) => cookie.startsWith(`${name}=`))
    ?.slice(name.length + 1) ?? null;

/** Null removes it. */
export function writeCookie(name: string, value: string | null, seconds = year): void {
  // biome-ignore lint/suspicious/noDocumentCookie: Not every browser has a cookie store, and it answers too late.
  document.cookie = `${name}=${value ?? ''}; Path=/; SameSite=Lax; Max-Age=${value === null ? 0 : seconds}`;
}
