// For tests: devices that all want to write at once.

import { createHash, randomBytes } from 'node:crypto';
import { type Failure, failureWords } from '#contract/failure.ts';
import { dataFile, type Place } from './place.ts';

interface Library {
  count: number;
  ballast: string;
}

export interface RaceResult {
  lost: number;
  /** Reads that brought something that nobody has written whole. */
  torn: number;
  failures: string[];
}

/** Every device raises the count as often as there are rounds, each time on top of what it has read. */
export async function race(
  open: () => Place,
  { devices = 8, rounds = 5, size = 20_000 } = {},
): Promise<RaceResult> {
  const result: RaceResult = { lost: 0, torn: 0, failures: [] };

  async function read(place: Place): Promise<{ count: number; mark: string | null }> {
    const file = await place.read(dataFile);
    if (!file || file === 'unchanged') return { count: 0, mark: null };
    const library = unpack(file.content);
    if (!library) result.torn++;
    return { count: library?.count ?? Number.NaN, mark: file.mark };
  }

  async function write(): Promise<void> {
    const place = open();
    for (let round = 0; round < rounds; ) {
      try {
        const { count, mark } = await read(place);
        const ballast = randomBytes(Math.ceil((size * (0.5 + Math.random())) / 2)).toString('hex');
        await place.replaceData(pack({ count: count + 1, ballast }), mark);
        round++;
      } catch (error) {
        if ((error as Failure).message === failureWords.syncConflict) continue;
        result.failures.push(String(error));
        if (result.failures.length > 20) break;
      }
    }
    place.close();
  }

  await Promise.all(Array.from({ length: devices }, write));
  const last = open();
  result.lost = devices * rounds - (await read(last)).count;
  last.close();
  return result;
}

function pack(library: Library): Buffer {
  const text = JSON.stringify(library);
  return Buffer.from(createHash('sha256').update(text).digest('hex') + text);
}

function unpack(content: Buffer): Library | null {
  const text = content.toString('utf8', 64);
  const isWhole = createHash('sha256').update(text).digest('hex') === content.toString('utf8', 0, 64);
  return isWhole ? JSON.parse(text) : null;
}
