import { failureWords } from '#contract/failure.ts';
import { requireModestJSON } from '#contract/foreign-json.ts';
import type { JSONText } from '#contract/json-text.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { workBeside } from '#modules/velmora-ssh/work-beside.ts';

/** It has six fields. Later versions may have more. */
const mostFields = 1000;
/** Shorter ones are read sooner than a thread starts. */
const shortEnough = 8 * 1024 * 1024;
const worker = new URL('./envelope-worker.ts', import.meta.url);
const limits = { timeMs: 20_000, memoryMb: 512 };

/** The envelope in a place's data file, which anybody may have written. Throws unless it is JSON of an object. */
export async function readEnvelope(content: Buffer): Promise<JSONText<SyncEnvelope>> {
  const text = content.toString();
  try {
    requireModestJSON(text, mostFields);
    // `null` would stand for an empty place.
    if (!/^\s*\{/.test(text)) throw new Error('This is no envelope.');
    if (content.length < shortEnough) JSON.parse(text);
    else await workBeside(worker, content, limits);
    return text;
  } catch {
    // The parser's own message would quote what it has read.
    throw new Error(failureWords.syncDataDamaged);
  }
}
