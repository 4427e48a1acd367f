import { workBeside } from '#modules/velmora-ssh/work-beside.ts';
import { KeyFailure, type KeyProblem } from './key-failure.ts';

const worker = new URL('./private-key-worker.ts', import.meta.url);
/** A file can ask for any number of rounds. */
const limits = { timeMs: 60_000, memoryMb: 256 };

/** Reads a private key, whatever a stranger has made of it, in a thread of its own. */
export async function unlockPrivateKey(text: string, passphrase: string | null): Promise<string> {
  const answer = await workBeside<KeyAnswer>(worker, { text, passphrase }, limits);
  if ('key' in answer) return answer.key;
  throw new KeyFailure(answer.problem, answer.detail);
}

export type KeyAnswer = { key: string } | { problem: KeyProblem; detail: string };
