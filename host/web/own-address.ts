import type { IncomingMessage } from 'node:http';

/** How the browser names this host. Through a tunnel the port is another one than the host's. */
export interface OwnAddress {
  host: string;
  port: string;
  origin: string;
}

/** Null for any other name: a foreign site may have let its own name lead here. */
export function readOwnAddress({ headers }: IncomingMessage): OwnAddress | null {
  const host = headers.host?.toLowerCase() ?? '';
  const name = /^(?:127\.0\.0\.1|(?:\w+\.)?localhost|\[::1\])(?::(\d{1,5}))?$/.exec(host);
  return name && { host, port: name[1] ?? '80', origin: `http://${host}` };
}

/** Another site has led the browser here, or another program on this machine, which shares our cookies. */
export function comesFromElsewhere({ headers }: IncomingMessage): boolean {
  const site = headers['sec-fetch-site'];
  return site === 'cross-site' || site === 'same-site';
}

/**
 * Whether a browser loads this as a page, so that no script gets to see it. Neither `fetch` nor a service worker can
 * ask for a "document".
 */
export function isForPage({ headers }: IncomingMessage): boolean {
  return (headers['sec-fetch-dest'] ?? 'document') === 'document';
}

/** Another page wants to show something of ours inside itself. */
export function isForFrame({ headers }: IncomingMessage): boolean {
  return /^(i?frame|fencedframe|embed|object)$/.test(String(headers['sec-fetch-dest']));
}
