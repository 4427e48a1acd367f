import { parentPort, workerData } from 'node:worker_threads';

// Written anew, only what needs escapes has them.
const content = Buffer.from(JSON.stringify(JSON.parse(Buffer.from(workerData).toString())));
parentPort?.postMessage(content);
