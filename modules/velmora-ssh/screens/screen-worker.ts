import { parentPort } from 'node:worker_threads';
import { drawScreen } from './draw-screen.ts';

parentPort?.on('message', async ({ texts, scrollback }) =>
  parentPort?.postMessage(await drawScreen(texts, scrollback)),
);
