/*
 * Runs a host in this process and serves it to WebSocket clients on a free local port. One
 * function only serves it and gives the address, the other also connects. The caller has to close
 * what it gets.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import { createHostCore } from '#host/create-host-core.ts';
import { createLinkServer, socketOptions } from '#host/link-server.ts';
import { connectToHost } from '#platform/link/connect-to-host.ts';

/** A host whose logic runs in this process, and a real link to it: what a page gets, without a page. */
export async function openLinkedHost(dataFolder?: string) {
  const host = await serveLink(dataFolder);
  const connection = await connectToHost({ url: host.url });
  return {
    connection,
    async close() {
      connection.close();
      await host.close();
    },
  };
}

export async function serveLink(dataFolder?: string) {
  // Only a folder made here is deleted on closing. One that was passed in belongs to the caller,
  // who may open it again.
  const folder = dataFolder ?? (await mkdtemp(join(tmpdir(), 'velmora-bench-')));
  const core = await createHostCore({ dataFolder: folder });
  await core.logic.start();
  const link = createLinkServer(core);
  const sockets = new WebSocketServer({ ...socketOptions, host: '127.0.0.1', port: 0 }).on(
    'connection',
    link.accept,
  );
  await once(sockets, 'listening');
  return {
    url: `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}`,
    async close() {
      // From the outside in: the link, the sockets, then the core, and the folder when nothing
      // works in it any longer.
      await link.close();
      sockets.close();
      await core.close();
      if (!dataFolder) await rm(folder, { recursive: true });
    },
  };
}
