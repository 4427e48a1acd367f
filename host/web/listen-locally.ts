import { execFile } from 'node:child_process';
import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { promisify } from 'node:util';
import { isShared, tellsOwners } from '#modules/velmora-ssh/connection-owner.ts';

/** Another user may have taken thousands in a row. Then the system picks one. */
const mostTries = 10;

export interface Listening {
  port: number;
  servers: Server[];
}

/**
 * On this machine's own addresses only: browsers take "localhost" for either. Takes the next free port when the given
 * one is taken; 0 means any.
 */
export async function listenLocally(createServer: () => Server, port: number): Promise<Listening> {
  for (let tries = 0; ; tries++) {
    const candidate = port + tries;
    const isNext = port && tries < mostTries && candidate < 65_536;
    const listening = await listenAt(isNext ? candidate : 0, createServer);
    if (listening) return listening;
  }
}

/** Null when the port is another program's, be it in part. */
async function listenAt(wanted: number, createServer: () => Server): Promise<Listening | null> {
  const servers: Server[] = [];
  let port = wanted;
  for (const address of ['127.0.0.1', '::1']) {
    const server = createServer();
    server.listen({ port, host: address, reusePort: tellsOwners });
    try {
      await once(server, 'listening');
      servers.push(server);
      port = (server.address() as AddressInfo).port;
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      // Not every system has the second address.
      if (code !== 'EADDRINUSE' && servers.length) continue;
      for (const opened of servers) opened.close();
      if (code !== 'EADDRINUSE') throw error;
      return null;
    }
  }
  if (!(await isShared(port, servers.length)) && !(await isBoundBesideUs(port))) return { port, servers };
  for (const server of servers) server.close();
  return null;
}

/**
 * Where we listen, this binds only because both set SO_REUSEPORT, which counts among sockets of one user. What is left of
 * our own closed connections doesn't hinder it, but that of another program does, for a minute.
 */
const bindBesideUs = `use Socket;
my $port = shift;
for ([AF_INET, pack_sockaddr_in($port, INADDR_LOOPBACK)], [AF_INET6, pack_sockaddr_in6($port, IN6ADDR_LOOPBACK)]) {
  my ($family, $address) = @$_;
  socket my $socket, $family, SOCK_STREAM, 0 or next;
  setsockopt $socket, SOL_SOCKET, SO_REUSEPORT, 1;
  exit 98 if !bind($socket, $address) && $!{EADDRINUSE};
}`;

/**
 * A port may be bound without listening. From there, another user's program could begin the connection that a browser
 * makes to us, and so have it. Nobody can come once we listen.
 */
async function isBoundBesideUs(port: number): Promise<boolean> {
  if (!tellsOwners) return false;
  return promisify(execFile)('perl', ['-e', bindBesideUs, String(port)]).then(
    () => false,
    ({ code }) => code === 98,
  );
}
