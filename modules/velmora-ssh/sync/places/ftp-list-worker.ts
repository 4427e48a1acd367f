import { parentPort, workerData } from 'node:worker_threads';
import { namesInList } from './ftp-list.ts';

parentPort?.postMessage(namesInList(workerData));
