import { connect, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Client } from 'ssh2';
import { createFailure, type FailurePlace, namedFailure } from '#contract/failure.ts';
import { joinAddress, withoutBrackets } from '#contract/server-address.ts';
import type { NamedRecord, NoProxy, ProxyServer } from '#contract/ssh/connection.ts';
import { connectError, hopFailure } from './connect-failure.ts';
import { unlessAborted } from './deadline.ts';
import { connectThroughHTTPProxy } from './http-proxy.ts';
import { connectThroughSOCKS5 } from './socks5-proxy.ts';

export interface Destination {
  host: string;
  port: number;
}

/** A server that leads on to others. */
export interface Hop {
  client: Client;
  /** Unless it is the session's own server. */
  place?: FailurePlace;
}

/** Opens a stream to a server: through its proxy if it has one, and either way out of the hop before it. */
export async function reach(
  server: Destination & (ProxyServer | NoProxy | { proxyType?: never }),
  hop: Hop | null,
  signal: AbortSignal,
): Promise<Duplex> {
  if (!server.proxyType) return openStream(server, hop, signal);
  const { proxyType, proxyAddress: host, proxyPort: port } = server;
  const proxy = {
    host,
    port,
    place: proxyPlace(host, port, server.proxy),
    username: server.proxyUsername,
    password: server.proxyPassword,
  };
  const stream = await openStream(proxy, hop, signal).catch((error) => {
    throw hopFailure(error, proxy);
  });
  const connectThrough = proxyType === 'http' ? connectThroughHTTPProxy : connectThroughSOCKS5;
  return leadOn(stream, connectThrough, server, proxy, signal);
}

export interface ReachedProxy extends Destination {
  place: FailurePlace;
  username: string;
  password: string;
}

export const proxyPlace = (host: string, port: number, saved?: NamedRecord): FailurePlace => ({
  kind: 'proxy',
  name: joinAddress(host, port),
  ...saved,
});

/** Has the proxy at the other end of the stream connect it to the server. */
export async function leadOn<Stream extends Duplex>(
  stream: Stream,
  connectThrough: typeof connectThroughHTTPProxy,
  server: Destination,
  proxy: ReachedProxy,
  signal: AbortSignal,
): Promise<Stream> {
  try {
    await unlessAborted(signal, connectThrough(stream, server, proxy));
    return stream;
  } catch (error) {
    stream.destroy();
    const { place } = proxy;
    const { code, details } = connectError(error);
    // Until the way is open, a proxy says nothing.
    if (code === 'ETIMEDOUT')
      throw namedFailure('proxy_silent', { theirWords: joinAddress(proxy.host, proxy.port), place });
    // What it says of the server is the server's.
    throw /^E/.test(code) ? error : Object.assign(error as Error, { details: { place, ...details } });
  }
}

async function openStream(to: Destination, hop: Hop | null, signal: AbortSignal): Promise<Duplex> {
  const opening = hop ? openForwarded(hop, to) : openSocket(to);
  try {
    return await unlessAborted(signal, opening);
  } catch (error) {
    opening.then((stream) => stream.destroy()).catch(() => {});
    throw error;
  }
}

function openSocket({ host, port }: Destination): Promise<Socket> {
  const { promise, resolve, reject } = Promise.withResolvers<Socket>();
  const socket = connect({
    host: withoutBrackets(host),
    port,
    // Without it a transfer is four times slower and a login takes twice as long.
    noDelay: true,
    // The system notices a dead peer even where SSH's own keep-alive is off.
    keepAlive: true,
    keepAliveInitialDelay: 60_000,
    // Node gives each address of a name 250 ms, which a phone's network often needs.
    autoSelectFamilyAttemptTimeout: 3000,
  });
  socket.once('connect', () => resolve(socket));
  // Stays for good: whoever takes over hears errors of his own.
  socket.on('error', reject);
  return promise;
}

function openForwarded({ client, place }: Hop, { host, port }: Destination): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    client.forwardOut('127.0.0.1', 0, withoutBrackets(host), port, (error, channel) => {
      if (error) return reject(forwardFailure(error, `${host}:${port}`, place));
      channel.on('error', () => {});
      resolve(channel);
    });
  });
}

/** By the protocol's own number. */
const prohibited = 1;

function forwardFailure(
  { message, reason: number }: Error & { reason?: number },
  address: string,
  place: FailurePlace | undefined,
) {
  const reason = message.replace('(SSH) Channel open failure: ', '');
  if (number !== prohibited && /refused/i.test(reason))
    return createFailure(`connect ECONNREFUSED ${address}`, { code: 'ECONNREFUSED' });
  const name = number === prohibited ? 'forwarding_refused' : 'hop_leads_nowhere';
  return namedFailure(name, { theirWords: `${address}: ${reason}`, place });
}
