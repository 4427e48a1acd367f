import { createSecureContext } from 'node:tls';
import { parentPort, workerData } from 'node:worker_threads';

const began = performance.now();
try {
  createSecureContext(workerData);
} catch {
  // Whoever uses it hears why.
}
parentPort?.postMessage(performance.now() - began);
