import { parentPort, workerData } from 'node:worker_threads';
import type { Failure } from '#contract/failure.ts';
import { asRejection } from '#modules/velmora-ssh/connection/connect-failure.ts';
import type { FolderAnswer, FolderRequest } from './folder-beside.ts';
import { openFTPFolder } from './ftp-folder.ts';

const folder = openFTPFolder(workerData);

/** One after another: a connection breaks off when it gets a second question before it has answered the first. */
let before: Promise<void> = Promise.resolve();

parentPort?.on('message', (request: FolderRequest) => {
  before = before.then(() => answer(request));
});

async function answer({ id, operation, args }: FolderRequest): Promise<void> {
  const told: FolderAnswer = { id };
  try {
    told.result = await (folder[operation] as (...args: unknown[]) => Promise<unknown>)(...args);
  } catch (error) {
    const { message, ...facts } = (error as Failure).details ? (error as Failure) : asRejection(error);
    told.failure = { message, facts };
  }
  parentPort?.postMessage(told);
}
