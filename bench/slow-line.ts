import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** In bytes a second and milliseconds: a phone far from its cell, behind a tunnel. */
const speed = 200_000;
const roundTrip = 100;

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
    from.on('error', () => {}).on('close', () => to.destroy());
    from.on('data', (data) => {
      const now = performance.now();
      free = Math.max(free, now) + (line.isFree ? 0 : (data.length / speed) * 1000);
      setTimeout(
        () => {
          if (isToPage) carried += data.length;
          to.write(data);
        },
        line.isFree ? 0 : free - now + roundTrip / 2,
      );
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
