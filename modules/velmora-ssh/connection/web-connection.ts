/*
 * Opens streams to web servers, directly or through a proxy, and lets an HTTP agent use them. The
 * settings become a `WebProxy` or null; `openWebConnection` then reaches the server, through the
 * proxy if there is one, and encrypts the stream when asked. One deadline's signal goes through
 * all these steps, so they share its time.
 */
import type { Agent } from 'node:http';
import type { NetConnectOpts } from 'node:net';
import type { Duplex } from 'node:stream';
import { namedFailure } from '#contract/failure.ts';
import type { ProxyType } from '#contract/ssh/connection.ts';
import type { SyncProxy } from '#contract/ssh/sync-config.ts';
import { asRejection, ConnectFailure, hopFailure } from './connect-failure.ts';
import { startDeadline } from './deadline.ts';
import { encrypt } from './encrypt.ts';
import { connectThroughHTTPProxy } from './http-proxy.ts';
import { type Destination, leadOn, proxyPlace, reach } from './reach.ts';

export interface WebProxy extends Destination {
  type: ProxyType | 'https';
  username: string;
  password: string;
}

const types: Record<string, { type: WebProxy['type']; port: number }> = {
  'http:': { type: 'http', port: 80 },
  'https:': { type: 'https', port: 443 },
  'socks5:': { type: 'socks5', port: 1080 },
};

/** Null when none is to be used. */
export function readWebProxy({
  proxyEnabled,
  proxyUrl,
  proxyUsername,
  proxyPassword,
}: SyncProxy): WebProxy | null {
  // Comes first, so that a broken address does no harm while the proxy is switched off.
  if (!proxyEnabled) return null;
  const url = URL.parse(proxyUrl.trim());
  const kind = url && types[url.protocol];
  if (!kind || !url.hostname) throw namedFailure('proxy_address_invalid');
  // The login has settings of its own; one inside the address is refused rather than ignored.
  if (url.username || url.password) throw namedFailure('address_with_login');
  // Of an address with the scheme's usual port, the parser drops the port.
  return {
    type: kind.type,
    host: url.hostname,
    port: Number(url.port) || kind.port,
    username: proxyUsername,
    password: proxyPassword,
  };
}

const patienceSec = 20;

/** Node's own way through a proxy reads its answer without an end, and its own encryption can hold up the host. */
export function leadThrough(agent: Agent, proxy: WebProxy | null, isSecure: boolean): void {
  agent.createConnection = ({ host, port }: NetConnectOpts & { host?: string; port?: number }, done) => {
    // Both handlers sit in one `then`: should `done` throw on success, it isn't called again with
    // that error.
    openWebConnection({ host: host ?? '', port: Number(port) }, isSecure, proxy).then(
      (stream) => done?.(null, stream),
      (error) => done?.(error, null as never),
    );
    // The agent would take a returned stream as ready at once. With undefined it waits for `done`.
    return undefined;
  };
}

export async function openWebConnection(
  server: Destination,
  isSecure: boolean,
  proxy: WebProxy | null = null,
): Promise<Duplex> {
  const deadline = startDeadline(server, patienceSec);
  const { signal } = deadline;
  try {
    const stream = await (proxy ? reachThroughProxy(server, proxy, signal) : reach(server, null, signal));
    // A proxy's answer leaves the stream paused, which Node's HTTP client doesn't expect.
    return isSecure ? await encrypt(server.host, stream, signal) : stream.resume();
  } catch (error) {
    throw error instanceof ConnectFailure ? asRejection(error) : error;
  } finally {
    // Runs on failure, too, so that no deadline outlives its attempt.
    deadline.stop();
  }
}

/** A stream to the server, not yet encrypted for it. */
async function reachThroughProxy(server: Destination, proxy: WebProxy, signal: AbortSignal): Promise<Duplex> {
  const { type, host, port, username, password } = proxy;
  // `reach` handles the other kinds itself when it gets the proxy's details with the destination.
  // An "https" proxy must first be encrypted for its own host; a secure server's encryption then
  // runs inside that.
  if (type !== 'https') {
    const way = { proxyType: type, proxyAddress: host, proxyPort: port };
    const login = { proxyUsername: username, proxyPassword: password };
    return reach({ ...server, ...way, ...login }, null, signal);
  }
  const reached = { ...proxy, place: proxyPlace(host, port) };
  const socket = await reach({ host, port }, null, signal)
    .then((stream) => encrypt(host, stream, signal))
    .catch((error) => {
      // Whatever fails up to here concerns the proxy and not the server, so the failure is made
      // with the proxy's place. What `leadOn` throws doesn't pass through here.
      throw hopFailure(error, reached);
    });
  return leadOn(socket, connectThroughHTTPProxy, server, reached, signal);
}
