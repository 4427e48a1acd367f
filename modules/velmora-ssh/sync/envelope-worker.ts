import { parentPort, workerData } from 'node:worker_threads';

JSON.parse(Buffer.from(workerData).toString());
parentPort?.postMessage(true);
