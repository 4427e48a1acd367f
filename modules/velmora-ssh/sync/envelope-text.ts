import { setImmediate as letOthersWork } from 'node:timers/promises';
import { failureWords } from '#contract/failure.ts';
import { requireModestJSON } from '#contract/foreign-json.ts';
import { parsePieces, splitAtLongTexts } from '#contract/long-json.ts';
import { isPlainRecord } from '#contract/plain-record.ts';
import type { FoundEnvelope } from '#contract/ssh/sync.ts';
import { workBeside } from '#modules/velmora-ssh/work-beside.ts';

/** It has six fields. Later versions may have more. */
const mostFields = 1000;
/** Takes some milliseconds to parse. */
const shortEnough = 1024 * 1024;
const worker = new URL('./envelope-worker.ts', import.meta.url);
const limits = { timeMs: 20_000, memoryMb: 512 };

/** The envelope in a place's data file, which anybody may have written. Throws unless it is JSON of an object. */
export async function readEnvelope(content: Buffer): Promise<FoundEnvelope> {
  try {
    const value = parsePieces(await readPieces(content));
    if (isPlainRecord(value)) return value;
  } catch {
    // The parser's own message would quote what it has read.
  }
  throw new Error(failureWords.syncDataDamaged);
}

/** Some clients write "/" with an escape, so that the sealed text has to be read character by character. */
async function readPieces(content: Buffer): Promise<string[]> {
  await letOthersWork();
  const pieces = split(content) ?? split(await workBeside<Uint8Array>(worker, content, limits));
  if (!pieces) throw new Error('It holds too much beside the sealed text.');
  await letOthersWork();
  return pieces;
}

/**
 * See `splitAtLongTexts`. All is ASCII: a single name in Chinese would make the whole text twice as wide, and all work on it
 * far slower. Null when too much would have to be read for that.
 */
function split({ buffer, byteOffset, byteLength }: Uint8Array): string[] | null {
  const text = Buffer.from(buffer, byteOffset, byteLength).toString('latin1');
  if (hasMany('"', text) || hasMany('\\', text)) return null;
  const pieces = splitAtLongTexts(text);
  const rest = pieces.filter((_, index) => index % 2 === 0).join('');
  requireModestJSON(rest.slice(0, shortEnough), mostFields);
  if (rest.length > shortEnough) return null;
  return pieces.map((piece, index) => (index % 2 ? piece : inASCII(piece)));
}

/** Each costs time where texts are looked for. */
const many = 10_000;

function hasMany(sign: string, text: string): boolean {
  let at = -1;
  for (let count = 0; count < many; count++) {
    at = text.indexOf(sign, at + 1);
    if (at < 0) return false;
  }
  return true;
}

const inASCII = (latin1: string): string =>
  Buffer.from(latin1, 'latin1')
    .toString()
    .replace(/[\u0080-\uffff]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
