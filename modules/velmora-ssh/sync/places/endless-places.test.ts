import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import type { EngineSyncConfig } from '#contract/ssh/sync-config.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import { createTransportCalls } from '#modules/velmora-ssh/sync/transport-calls.ts';
import { type GitObject, objectName, writePack } from './git-pack.ts';

afterEach(() => void vi.useRealTimers());

const freshSign = () =>
  `<Contents><Key>other</Key><LastModified>${new Date(Date.now() + 1e9).toISOString()}</LastModified></Contents>`;

/** Each upload comes too late: the branch has moved on. */
function moveBranch(): RequestListener {
  let commits = 0;
  const tree: GitObject = { type: 'tree', content: Buffer.alloc(0) };
  const newest = (): GitObject => ({
    type: 'commit',
    content: Buffer.from(`tree ${objectName(tree)}\n\n${commits}`),
  });
  const line = (content: string | Buffer) =>
    Buffer.concat([Buffer.from((content.length + 4).toString(16).padStart(4, '0')), Buffer.from(content)]);
  return ({ method, url }, answer) => {
    if (method === 'GET') {
      const id = objectName(newest());
      const head = `${id} HEAD\0symref=HEAD:refs/heads/main`;
      const lines = ['# service=git-upload-pack', head, `${id} refs/heads/main`];
      answer.end(Buffer.concat(lines.map(line)));
    } else if (url?.endsWith('git-upload-pack'))
      answer.end(line(Buffer.concat([Buffer.of(1), writePack([tree, newest()])])));
    else {
      commits++;
      answer.end(line('ng refs/heads/main'));
    }
  };
}

test.each<['git' | 'github' | 's3' | 'webdav', RequestListener]>([
  ['git', moveBranch()],
  [
    'github',
    ({ method, url }, answer) =>
      answer.writeHead(method === 'PUT' ? 409 : url?.endsWith('/') ? 200 : 404).end(),
  ],
  ['s3', (_, answer) => answer.end(freshSign())],
  [
    'webdav',
    (_, answer) => {
      answer.writeHead(200);
      const drip = setInterval(() => answer.write(Buffer.alloc(5000, 'x')), 10_000);
      answer.on('close', () => clearInterval(drip));
    },
  ],
  [
    'webdav',
    ({ socket }) => void socket.write('HTTP/1.1 101 Any\r\nUpgrade: any\r\nConnection: upgrade\r\n\r\n'),
  ],
])(
  'a %s server that never comes to an end lets the user turn to another one',
  async (provider, answerAll) => {
    const server = createServer((request, answer) => {
      request.resume();
      answerAll(request, answer);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const config = { ...createDefaultCloudSyncConfig('user', ''), provider } as EngineSyncConfig;
    Object.assign(config.git, { remoteUrl: address });
    Object.assign(config.github, { repository: `${address}/ada/library`, token: 't' });
    Object.assign(config.s3, { endpoint: address, bucket: 'b', accessKeyId: 'k', secretAccessKey: 's' });
    Object.assign(config.webdav, { url: address });
    const calls = createTransportCalls({ locate: async (uri) => uri });

    vi.useFakeTimers({
      toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'],
    });
    let isOver = false;
    const upload = calls.uploadSyncRemote(config, { data: 'x' } as never, null).finally(() => {
      isOver = true;
    });
    const failure = expect(upload).rejects.toThrow();
    for (let seconds = 0; !isOver && seconds < 20_000; seconds++) {
      await vi.advanceTimersByTimeAsync(1000);
      // The requests themselves travel in real time.
      await new Promise((resolve) => setImmediate(resolve));
    }
    expect(isOver).toBe(true);
    await failure;
    calls.closePlaces();
    server.closeAllConnections();
    server.close();
  },
);
