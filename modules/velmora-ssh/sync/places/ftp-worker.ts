import { parentPort, workerData } from 'node:worker_threads';
import { asRejection } from '#modules/velmora-ssh/connection/connect-failure.ts';
import type { FolderAnswer, FolderRequest } from './folder-beside.ts';
import { openFTPFolder } from './ftp-folder.ts';

const folder = openFTPFolder(workerData);

parentPort?.on('message', async ({ id, operation, args }: FolderRequest) => {
  const answer: FolderAnswer = { id };
  try {
    answer.result = await (folder[operation] as (...args: unknown[]) => Promise<unknown>)(...args);
  } catch (error) {
    const { message, ...facts } = asRejection(error);
    answer.failure = { message, facts };
  }
  parentPort?.postMessage(answer);
});
