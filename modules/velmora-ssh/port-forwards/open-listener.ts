import { createServer, type Server } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Client } from 'ssh2';
import type { PortForwardConfig } from '#contract/ssh/port-forwards.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { createPace } from '#modules/velmora-ssh/connection/pace.ts';
import { type Destination, reach } from '#modules/velmora-ssh/connection/reach.ts';
import { paceInput } from '#modules/velmora-ssh/connection/ssh2-internals.ts';
import { createHTTPProxy } from './http-proxy-server.ts';
import { joinStreams } from './join-streams.ts';
import { listenHere } from './listen-here.ts';
import { listenThere } from './listen-there.ts';
import { serveSOCKS5 } from './socks5-server.ts';

/** Takes in connections, here or on the server. */
export interface Listener {
  /** The real one, also when any was asked for. */
  port: number;
  /** Holds a port of this machine until it is closed or listened at again. Another user could take it meanwhile. */
  keep?(): void;
  close(): Promise<void>;
}

export interface ListenerOptions {
  config: PortForwardConfig;
  listenHost: string;
  /** Ends whatever is still being opened. */
  signal: AbortSignal;
  /** Hears of each connection that comes in. */
  connected(connection: Duplex): void;
  /** Hears how each way to a target came out; null when it is open. */
  answered(failure: unknown): void;
}

/** Fills fast lines over long ways. */
const mostUnderWay = 16 * 1024 * 1024;

/** Each takes a file of this process, of which all sessions need some. */
const mostFromServer = 256;

export function openListener(connection: Connection, options: ListenerOptions): Promise<Listener> {
  const { config, listenHost, signal, connected, answered } = options;
  const pace = createPace(mostUnderWay);
  const openWay = async (to: Destination, from: Client | null) => {
    try {
      const way = await reach(to, from && { client: from }, signal);
      answered(null);
      return way;
    } catch (error) {
      answered(error);
      throw error;
    }
  };
  const openFromServer = async (to: Destination) => {
    const way = await openWay(to, connection.client);
    paceInput(connection.client, way, pace);
    return way;
  };

  if (config.mode === 'remote') {
    const target = { host: config.targetHost || '127.0.0.1', port: config.targetPort };
    let open = 0;
    return listenThere(connection.client, listenHost, config.listenPort, async (accept, refuse) => {
      if (open === mostFromServer) return refuse();
      open++;
      const service = await openWay(target, null).catch(() => null);
      if (!service) {
        open--;
        return refuse();
      }
      service.on('close', () => open--);
      service.allowHalfOpen = true;
      try {
        const caller = accept();
        paceInput(connection.client, caller, pace);
        connected(caller);
        joinStreams(caller, service);
      } catch {
        service.destroy(); // the connection has broken meanwhile
      }
    });
  }

  const server = createLocalServer(config, openFromServer);
  server.on('connection', (caller) => {
    // It may break while nobody reads from it yet.
    caller.on('error', () => {});
    connected(caller);
  });
  return listenHere(server, listenHost, config.listenPort);
}

function createLocalServer(
  config: Exclude<PortForwardConfig, { mode: 'remote' }>,
  open: (to: Destination) => Promise<Duplex>,
): Server {
  if (config.mode === 'dynamic' && config.proxyProtocol === 'http') return createHTTPProxy(open);
  return createServer(async (caller) => {
    try {
      const way =
        config.mode === 'dynamic'
          ? await serveSOCKS5(caller, open)
          : await open({ host: config.targetHost || 'localhost', port: config.targetPort });
      joinStreams(caller, way);
    } catch {
      // Also a program that only looks whether the port answers shall see that nothing is behind it.
      caller.destroySoon();
    }
  });
}
