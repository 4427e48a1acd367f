/** Null for anything but a plain web address. A login in it could make it look like another one. */
export function safeExternalUrl(text: string): URL | null {
  const url = URL.parse(text.trim());
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null;
}
