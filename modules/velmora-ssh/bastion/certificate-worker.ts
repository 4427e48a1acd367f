import { once } from 'node:events';
import { duplexPair } from 'node:stream';
import { connect, createSecureContext, TLSSocket } from 'node:tls';
import { parentPort, workerData } from 'node:worker_threads';

const began = performance.now();
try {
  const secureContext = createSecureContext(workerData);
  // A server signs with its key like a client that logs in.
  const [near, far] = duplexPair();
  const server = new TLSSocket(near, { isServer: true, secureContext });
  const client = connect({ socket: far, rejectUnauthorized: false });
  server.on('error', () => client.destroy(new Error('The key does not fit.')));
  await once(client, 'secureConnect');
} catch {
  // Whoever uses it hears why.
}
parentPort?.postMessage(performance.now() - began);
