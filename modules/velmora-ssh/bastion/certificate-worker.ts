import { once } from 'node:events';
import { duplexPair } from 'node:stream';
import { connect, createSecureContext, TLSSocket } from 'node:tls';
import { parentPort, workerData } from 'node:worker_threads';

// Of the processor: by the clock, a busy machine would refuse any certificate.
const before = process.threadCpuUsage();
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
const { user, system } = process.threadCpuUsage(before);
parentPort?.postMessage((user + system) / 1000);
