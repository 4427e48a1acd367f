import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

export interface UnsteadyLink {
  port: number;
  /** How often a piece of data is the last one of its connection, from 0 to 1. */
  risk: number;
  close(): Promise<void>;
}

/**
 * A way to a server that breaks off now and then, before what was sent arrives or after it. So a request may have taken
 * effect or not, and nobody here can tell.
 */
export async function startUnsteadyLink(target: number, random: () => number): Promise<UnsteadyLink> {
  const sockets = new Set<Socket>();
  const server = createServer({ noDelay: true }, (near) => {
    const far = connect({ port: target, host: '127.0.0.1', noDelay: true });
    const cut = () => {
      near.destroy();
      far.destroy();
    };
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      sockets.add(from);
      from
        .on('error', cut)
        .on('close', () => {
          sockets.delete(from);
          to.end();
        })
        .on('end', () => to.end())
        .on('data', (piece) => {
          if (random() >= link.risk) return void to.write(piece);
          if (random() < 0.5) to.write(piece, () => setTimeout(cut, 20));
          else cut();
        });
    }
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const link: UnsteadyLink = {
    port: (server.address() as AddressInfo).port,
    risk: 0,
    async close() {
      for (const socket of sockets) socket.destroy();
      server.close();
      await once(server, 'close');
    },
  };
  return link;
}
