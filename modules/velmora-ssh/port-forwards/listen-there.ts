import type { Duplex } from 'node:stream';
import type { Client, TcpConnectionDetails } from 'ssh2';
import { namedFailure } from '#contract/failure.ts';
import { joinAddress } from '#contract/server-address.ts';
import type { Listener } from './open-listener.ts';

type Serve = (accept: () => Duplex, reject: () => void) => void;

/** By the address that the server was asked to listen on. */
const servedBy = new WeakMap<Client, Map<string, Serve>>();

/** A server that has gone silent would never confirm the end. */
const patience = 1500;

/** Listens on the server. Each connection is accepted once its target here has answered. */
export async function listenThere(
  client: Client,
  host: string,
  port: number,
  serve: Serve,
): Promise<Listener> {
  const served = servedBy.get(client) ?? new Map<string, Serve>();
  if (!servedBy.has(client)) {
    servedBy.set(client, served);
    client.on('tcp connection', ({ destIP, destPort }: TcpConnectionDetails, accept, reject) => {
      const found = served.get(`${destIP}:${destPort}`);
      if (found) found(accept, reject);
      else reject();
    });
  }

  const realPort = await ask(client, host, port);
  const address = `${host}:${realPort}`;
  served.set(address, serve);
  return {
    port: realPort,
    async close() {
      served.delete(address);
      const confirmed = new Promise<void>((resolve) => {
        setTimeout(resolve, patience).unref();
        client.unforwardIn(host, realPort, () => resolve());
      });
      // Over a broken connection there is nothing left to end.
      await confirmed.catch(() => {});
    },
  };
}

async function ask(client: Client, host: string, port: number): Promise<number> {
  try {
    return await forwardIn(client, host, port);
  } catch {
    throw await explain(client, host, port);
  }
}

const forwardIn = (client: Client, host: string, port: number): Promise<number> =>
  new Promise((resolve, reject) => {
    client.forwardIn(host, port, (error, realPort) => (error ? reject(error) : resolve(realPort)));
  });

/** Servers give no reason: whether any other port is free tells more. */
async function explain(client: Client, host: string, port: number): Promise<Error> {
  const other = await forwardIn(client, host, 0).catch(() => null);
  if (other === null) return namedFailure('forwarding_refused');
  client.unforwardIn(host, other, () => {});
  return namedFailure(port < 1024 ? 'port_refused_there' : 'port_in_use_there', {
    theirWords: joinAddress(host, port),
  });
}
