import { parentPort, workerData } from 'node:worker_threads';
import { KeyFailure } from './key-failure.ts';
import { readPrivateKey } from './read-private-key.ts';
import type { KeyAnswer } from './unlock-private-key.ts';

function answer(): KeyAnswer {
  try {
    return { key: readPrivateKey(workerData.text, workerData.passphrase) };
  } catch (error) {
    // An error loses its own fields on the way to the other thread.
    const { problem, detail } = error instanceof KeyFailure ? error : new KeyFailure('keyUnreadable');
    return { problem, detail };
  }
}

parentPort?.postMessage(answer());
