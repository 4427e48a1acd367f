import { createHash } from 'node:crypto';
import { workBeside } from '#modules/velmora-ssh/work-beside.ts';
import { KeyFailure, type KeyProblem } from './key-failure.ts';
import { readPrivateKey } from './read-private-key.ts';

const worker = new URL('./private-key-worker.ts', import.meta.url);
/** A file can ask for any number of rounds. */
const limits = { timeMs: 60_000, memoryMb: 256 };

/** Hashes of the texts that were read without a passphrase: reading one again is quick, and a thread takes a while to start. */
const known = new Set<string>();

/** Reads a private key, whatever a stranger has made of it, in a thread of its own. */
export async function unlockPrivateKey(text: string, passphrase: string | null): Promise<string> {
  const hash = createHash('sha256').update(text).digest('base64');
  if (known.has(hash)) return readPrivateKey(text, null);
  const answer = await workBeside<KeyAnswer>(worker, { text, passphrase }, limits);
  if ('problem' in answer) throw new KeyFailure(answer.problem, answer.detail);
  if (!passphrase) known.add(hash);
  return answer.key;
}

export type KeyAnswer = { key: string } | { problem: KeyProblem; detail: string };
