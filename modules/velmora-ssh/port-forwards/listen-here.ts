import { once } from 'node:events';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import type { Listener } from './open-listener.ts';

/** Each takes a file of this process, of which all sessions need some. A browser has a few hundred. */
const mostConnections = 1000;

/** Ports whose connection was lost, by their places. They answer nobody until the next forward takes them over. */
const kept = new Map<string, Server>();

/** `server` gets the callers. Fails with the system's own words, as for a port in use. */
export async function listenHere(server: Server, host: string, port: number): Promise<Listener> {
  const door = kept.get(`${host} ${port}`) ?? (await openDoor(host, port));
  const { port: realPort } = door.address() as AddressInfo;
  const place = `${host} ${realPort}`;
  kept.delete(place);
  const receive = (caller: Socket) => {
    if (kept.has(place)) caller.destroy();
    else server.emit('connection', caller);
  };
  door.removeAllListeners('connection').on('connection', receive);
  return {
    port: realPort,
    keep: () => void kept.set(place, door),
    async close() {
      // Another forward may have it now.
      if (!door.listeners('connection').includes(receive)) return;
      kept.delete(place);
      door.close();
    },
  };
}

async function openDoor(host: string, port: number): Promise<Server> {
  const door = createServer({ allowHalfOpen: true, noDelay: true });
  door.maxConnections = mostConnections;
  door.listen({ host: host.replace(/^\[(.*)\]$/, '$1'), port });
  await once(door, 'listening');
  // Too many open files, say: this connection fails, the next one may not.
  door.on('error', () => {});
  return door;
}
