import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

/** In bytes a second, milliseconds and bytes: a phone far from its cell, behind a tunnel. */
const speed = 200_000;
const roundTrip = 100;
const packet = 1400;

export interface SlowLine {
  port: number;
  /** For what isn't to be measured. */
  isFree: boolean;
  /** Bytes to the page. */
  carried(): number;
  close(): void;
}

/** Each way has its own bytes. What a device has sent waits in front of it, as in a phone's modem. */
export async function startSlowLine(port: number, own = { host: '127.0.0.1', port: 0 }): Promise<SlowLine> {
  let carried = 0;
  const line = { isFree: false, port: 0, carried: () => carried, close: () => {} };
  const carry = (from: Socket, to: Socket, isToPage: boolean) => {
    let free = 0;
    let arrived = Promise.resolve();
    const send = (part: Buffer) => {
      free = Math.max(free, performance.now()) + (line.isFree ? 0 : (part.length / speed) * 1000);
      const due = line.isFree ? 0 : free + roundTrip / 2;
      // One after the other: two timers may end in the wrong order.
      arrived = arrived.then(async () => {
        const rest = due - performance.now();
        if (rest > 0) await pause(rest);
        if (isToPage) carried += part.length;
        to.write(part);
      });
    };
    from.on('error', () => {}).on('close', () => to.destroy());
    from.on('data', (data) => {
      for (let at = 0; at < data.length; at += packet) send(data.subarray(at, at + packet));
    });
  };
  const server = createServer({ noDelay: true }, (page) => {
    const host = connect({ port, host: '127.0.0.1', noDelay: true });
    carry(page, host, false);
    carry(host, page, true);
  }).listen(own.port, own.host);
  await once(server, 'listening');
  line.port = (server.address() as AddressInfo).port;
  line.close = () => server.close();
  return line;
}
