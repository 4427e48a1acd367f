import { connect, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Client } from 'ssh2';
import { withoutBrackets } from '#contract/server-address.ts';
import type { NoProxy, ProxyServer } from '#contract/ssh/connection.ts';
import { plainFailure } from './connect-failure.ts';
import { unlessAborted } from './deadline.ts';
import { connectThroughHTTPProxy } from './http-proxy.ts';
import { connectThroughSOCKS5 } from './socks5-proxy.ts';

export const allowsNoForwarding = 'The server allows no port forwarding.';

export interface Destination {
  host: string;
  port: number;
}

/** Opens a stream to a server: through its proxy if it has one, and either way out of the hop before it. */
export async function reach(
  server: Destination & (ProxyServer | NoProxy | { proxyType?: never }),
  hop: Client | null,
  signal: AbortSignal,
): Promise<Duplex> {
  if (!server.proxyType) return openStream(server, hop, signal);
  const proxy = { host: server.proxyAddress, port: server.proxyPort };
  const stream = await openStream(proxy, hop, signal);
  try {
    const connectThrough = server.proxyType === 'http' ? connectThroughHTTPProxy : connectThroughSOCKS5;
    const login = { username: server.proxyUsername, password: server.proxyPassword };
    await unlessAborted(signal, connectThrough(stream, server, login));
    return stream;
  } catch (error) {
    stream.destroy();
    throw error;
  }
}

async function openStream(to: Destination, hop: Client | null, signal: AbortSignal): Promise<Duplex> {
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

function openForwarded(hop: Client, { host, port }: Destination): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    hop.forwardOut('127.0.0.1', 0, withoutBrackets(host), port, (error, channel) => {
      if (error) return reject(forwardFailure(error, `${host}:${port}`));
      channel.on('error', () => {});
      resolve(channel);
    });
  });
}

/** By the protocol's own number. */
const prohibited = 1;

function forwardFailure({ message, reason: number }: Error & { reason?: number }, address: string) {
  const reason = message.replace('(SSH) Channel open failure: ', '');
  if (number === prohibited) return plainFailure(allowsNoForwarding, { theirWords: `${address}: ${reason}` });
  if (/refused/i.test(reason))
    return plainFailure(`connect ECONNREFUSED ${address}`, { code: 'ECONNREFUSED' });
  return plainFailure('The jump host could not connect.', { theirWords: `${address}: ${reason}` });
}
