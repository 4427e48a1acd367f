/*
 * Checks that `readEnvelope` gives the same value as `JSON.parse` for differently written
 * envelopes, and one fixed error for whatever it does not accept.
 */
import { expect, test } from 'vitest';
import { recordAsJSON } from '#contract/long-json.ts';
import { readEnvelope } from './envelope-text.ts';

/**
 * Two million characters with 500,000 slashes. Once each slash is escaped, the backslashes exceed
 * the 10,000 that `split` puts up with, so that case goes through the worker.
 */
const data = `velmora1:${'+/Ab'.repeat(500_000)}==`;
const others = { version: 3, device: 'Küche 小米 "\\', deviceId: 'd', updatedAt: 1, envelopeSha256: 'e' };
const envelope = { ...others, data };

test.each([
  ['as we write it', recordAsJSON(envelope, 'data')],
  ['with spaces, and the long text first', JSON.stringify({ data, ...others }, null, 2)],
  ['with escapes that nobody needs', JSON.stringify(envelope).replaceAll('/', '\\/')],
  ['short', JSON.stringify(others)],
])('an envelope arrives as it was: %s', async (_, text) => {
  expect(await readEnvelope(Buffer.from(text))).toEqual(JSON.parse(text));
});

test.each([
  ['cut off', JSON.stringify(envelope).slice(0, -2)],
  ['no object', JSON.stringify([data])],
  ['null', 'null'],
  ['a long text that never ends', `{"data":"${data}`],
  ['too many values', JSON.stringify(Array(2000).fill({}))],
  ['too much beside the sealed text', JSON.stringify({ data: '\\n'.repeat(2_000_000) })],
])('what is no envelope counts as damaged: %s', async (_, text) => {
  // Anchored at both ends, so that a message which also quotes the content would fail.
  await expect(readEnvelope(Buffer.from(text))).rejects.toThrow(/^invalid ciphertext$/);
});
