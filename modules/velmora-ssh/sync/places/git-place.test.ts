import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { watchTurns } from '#lab/fuzz/longest-turn.ts';
import { type GitObject, objectName, writePack } from './git-pack.ts';
import { createGitPlace } from './git-place.ts';
import { createWebClient } from './web-client.ts';

const line = (content: Buffer | string) => {
  const bytes = Buffer.from(content as string);
  return Buffer.concat([Buffer.from((bytes.length + 4).toString(16).padStart(4, '0')), bytes]);
};

const noProxy = { proxyEnabled: false, proxyUrl: '', proxyUsername: '', proxyPassword: '' };
const settings = { ...noProxy, branch: '', dir: '', username: '', password: '' };

test('a folder of millions of files, packed into little, holds up nobody', async () => {
  const entry = Buffer.concat([Buffer.from('1 a\0'), Buffer.alloc(20, 7)]);
  const tree: GitObject = { type: 'tree', content: Buffer.alloc(entry.length * 1_000_000, entry) };
  const commit: GitObject = { type: 'commit', content: Buffer.from(`tree ${objectName(tree)}\n\nx`) };
  const tip = `${objectName(commit)} refs/heads/main\0symref=HEAD:refs/heads/main\n`;
  const pack = Buffer.concat([Buffer.of(1), writePack([commit, tree])]);
  const parts = Array.from({ length: Math.ceil(pack.length / 60_000) }, (_, at) =>
    line(Buffer.concat([Buffer.of(...(at ? [1] : [])), pack.subarray(at * 60_000, (at + 1) * 60_000)])),
  );
  const server = createServer((request, response) => {
    request.resume();
    if (request.method === 'POST') response.end(Buffer.concat(parts));
    else response.end(Buffer.concat([line('# service=git-upload-pack\n'), line(tip)]));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const remoteUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.git`;
  const place = createGitPlace({ ...settings, remoteUrl }, createWebClient());
  const longestTurn = watchTurns();
  await expect(place.read('sync.dat')).rejects.toThrow('more than fits');
  expect(longestTurn()).toBeLessThan(1000);
  place.close();
  server.close();
});
