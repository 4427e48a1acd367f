import { once } from 'node:events';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { failureWords, namedFailure } from '#contract/failure.ts';
import { withoutBrackets } from '#contract/server-address.ts';
import { isBoundByOtherUser, isShared } from '#modules/velmora-ssh/connection-owner.ts';
import type { Listener } from './open-listener.ts';

/** Each takes a file of this process, of which all sessions need some. A browser has a few hundred. */
const mostConnections = 1000;

type Doors = [Server, ...Server[]];

/** Ports whose connection was lost, by their places. They answer nobody until the next forward takes them over. */
const kept = new Map<string, Doors>();

/** `server` gets the callers. Fails with the system's own words, as for a port in use. */
export async function listenHere(server: Server, host: string, port: number): Promise<Listener> {
  const doors = kept.get(`${host} ${port}`) ?? (await openDoors(host, port));
  const { port: realPort } = doors[0].address() as AddressInfo;
  const place = `${host} ${realPort}`;
  kept.delete(place);
  const receive = (caller: Socket) => {
    if (kept.has(place)) caller.destroy();
    else server.emit('connection', caller);
  };
  for (const door of doors) door.removeAllListeners('connection').on('connection', receive);
  return {
    port: realPort,
    keep: () => void kept.set(place, doors),
    async close() {
      // Another forward may have them now.
      if (!doors[0].listeners('connection').includes(receive)) return;
      kept.delete(place);
      for (const door of doors) door.close();
    },
  };
}

/** Browsers ask at "::1" first for "localhost", where another user's program could answer. */
async function openDoors(host: string, port: number): Promise<Doors> {
  const door = await openDoor(host === 'localhost' ? '127.0.0.1' : host, port);
  if (!['localhost', '127.0.0.1', '0.0.0.0'].includes(host)) return [door];
  const second = await openDoor('::1', (door.address() as AddressInfo).port).catch(() => null);
  const doors: Doors = second ? [door, second] : [door];
  if (!port || !((await isShared(port, doors.length)) || (await isBoundByOtherUser(port)))) return doors;
  for (const each of doors) each.close();
  throw new Error(`${failureWords.portInUse}: ${host}:${port}`);
}

async function openDoor(host: string, port: number): Promise<Server> {
  // Who comes while it isn't known yet whether the port is ours alone has to come again.
  const door = createServer({ allowHalfOpen: true, noDelay: true }, (early) => early.destroy());
  door.maxConnections = mostConnections;
  door.listen({ host: withoutBrackets(host), port });
  try {
    await once(door, 'listening');
  } catch (error) {
    // The system's words make one think of files.
    if ((error as NodeJS.ErrnoException).code !== 'EACCES') throw error;
    throw namedFailure('port_reserved');
  }
  // Too many open files, say: this connection fails, the next one may not.
  door.on('error', () => {});
  return door;
}
