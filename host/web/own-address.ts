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
  const name = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::(\d{1,5}))?$/.exec(host);
  return name && { host, port: name[1] ?? '80', origin: `http://${host}` };
}

/** Another site has led the browser here, or another program on this machine, which shares our cookies. */
export function comesFromElsewhere({ headers }: IncomingMessage): boolean {
  const site = headers['sec-fetch-site'];
  return site === 'cross-site' || site === 'same-site';
}
