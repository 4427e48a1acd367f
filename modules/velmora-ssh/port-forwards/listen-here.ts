import type { AddressInfo, Server } from 'node:net';
import type { Listener } from './open-listener.ts';

/** Each takes a file of this process, of which all sessions need some. A browser has a few hundred. */
const mostConnections = 1000;

/** Fails with the system's own words, as for a port in use. */
export async function listenHere(server: Server, host: string, port: number): Promise<Listener> {
  server.maxConnections = mostConnections;
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen({ host: host.replace(/^\[(.*)\]$/, '$1'), port }, resolve);
  });
  // Too many open files, say: this connection fails, the next one may not.
  server.on('error', () => {});
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      server.close();
    },
  };
}
