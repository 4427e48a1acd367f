import { expect, test } from 'vitest';
import { pickPrivateKey } from './pick-private-key.ts';

const key = '-----BEGIN OPENSSH PRIVATE KEY-----\n';

function pick(file: { name: string; size?: number; text?: string }) {
  const left = new Set(['file:///cache/1']);
  const { name, size = 10, text = key } = file;
  const result = pickPrivateKey(
    { pickDocuments: async () => [{ uri: 'file:///cache/1', name, size }] },
    { readText: async () => text, delete: async (uri) => void left.delete(uri) },
  );
  return { result, left };
}

test.each([
  ['production.PEM', 'production'],
  ['id_ed25519', 'id_ed25519'],
  ['work.key.txt', 'work.key'],
  ['.pem', ''],
])('the file %s names its key "%s"', async (name, expected) => {
  await expect(pick({ name }).result).resolves.toEqual({ text: key, name: expected });
});

test.each([
  ['read', { name: 'a' }, null],
  ['too large', { name: 'a', size: 1024 * 1024 + 1 }, 'credentials:errors.fileTooLarge'],
  ['blank', { name: 'a', text: ' \n' }, 'credentials:errors.emptyFile'],
])('no copy of a key stays in the cache when it is %s', async (_, file, failure) => {
  const { result, left } = pick(file);
  const outcome = await result.then(
    () => null,
    (error) => error.translationKey,
  );
  expect(outcome).toBe(failure);
  expect(left.size).toBe(0);
});
