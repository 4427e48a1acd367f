import { Worker } from 'node:worker_threads';
import { KeyFailure, type KeyProblem, readPrivateKey } from './read-private-key.ts';

/** Reads a private key; the slow work for a passphrase is done in a thread of its own. */
export async function unlockPrivateKey(text: string, passphrase: string | null): Promise<string> {
  try {
    return readPrivateKey(text, null);
  } catch (error) {
    if (!passphrase || (error as KeyFailure).problem !== 'keyPassphraseRequired') throw error;
  }
  const worker = new Worker(new URL('./private-key-worker.ts', import.meta.url), {
    workerData: { text, passphrase },
  });
  const answer = await new Promise<KeyAnswer>((resolve, reject) => {
    worker.once('message', resolve).once('error', reject);
  });
  if ('key' in answer) return answer.key;
  throw new KeyFailure(answer.problem, answer.detail);
}

export type KeyAnswer = { key: string } | { problem: KeyProblem; detail: string };
