import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { isHeldByOtherUser } from '#modules/velmora-ssh/connection-owner.ts';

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
    server.listen(port, address);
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
  if (!(await isHeldByOtherUser(port))) return { port, servers };
  for (const server of servers) server.close();
  return null;
}
