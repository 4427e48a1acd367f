// For tests: a way to a server that breaks off at a chosen moment.

import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

export interface CuttingProxy {
  port: number;
  /** How often the client has sent something since the last call of `cutAfter`. */
  sent(): number;
  /**
   * The next messages still reach the server, so many of them, but no answer to the last one comes back. Whoever
   * connects anew is left alone.
   */
  cutAfter(messages: number): void;
  close(): void;
}

export async function startCuttingProxy(target: number | string): Promise<CuttingProxy> {
  const sockets = new Set<Socket>();
  let sent = 0;
  let last = Number.POSITIVE_INFINITY;
  const server = createServer((client) => {
    const upstream = connect(Number(target), '127.0.0.1');
    for (const socket of [client, upstream]) {
      sockets.add(socket);
      socket.on('error', () => {}).on('close', () => sockets.delete(socket));
    }
    const cut = () => {
      last = Number.POSITIVE_INFINITY;
      client.destroy();
      upstream.destroy();
    };
    client.on('data', (piece) => {
      sent++;
      if (sent > last) return;
      upstream.write(piece);
      // The server does what it was asked for, then the line is dead.
      if (sent === last) setTimeout(cut, 50);
    });
    upstream.on('data', (piece) => {
      if (sent < last) client.write(piece);
    });
    client.on('end', () => upstream.end());
    upstream.on('end', () => client.end());
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    port: (server.address() as AddressInfo).port,
    sent: () => sent,
    cutAfter(messages) {
      sent = 0;
      last = messages;
    },
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
