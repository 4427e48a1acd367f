import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { type GitObject, objectName, writePack } from './git-pack.ts';
import { unpack } from './unpack-beside.ts';

const blob = (content: Buffer): GitObject => ({ type: 'blob', content });

test('a pack of any size gives its files, and one that unpacks without end is given up', async () => {
  const files = [blob(randomBytes(2_000_000)), blob(Buffer.from('short')), blob(Buffer.alloc(6_000_000))];
  for (const some of [files.slice(1, 2), files]) {
    const found = await unpack(writePack(some));
    expect([...found.keys()]).toEqual(some.map(objectName));
    for (const file of some) expect(found.get(objectName(file))?.content.equals(file.content)).toBe(true);
  }
  const bomb = writePack(Array(30).fill(blob(Buffer.alloc(6_000_000))));
  expect(bomb.length).toBeLessThan(200_000);
  await expect(unpack(bomb)).rejects.toThrow('more than fits');
});
