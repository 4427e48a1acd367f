import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import type { NativeSyncConfig } from '#contract/ssh/sync-config.ts';
import { createDefaultCloudSyncConfig } from '#core/cloud-sync/cloud-sync-defaults.ts';
import { createTransportCalls } from '#modules/velmora-ssh/sync/transport-calls.ts';
import { createServerKeys } from './server-keys.ts';

afterEach(() => void vi.useRealTimers());

const freshSign = () =>
  `<Contents><Key>other</Key><LastModified>${new Date(Date.now() + 1e9).toISOString()}</LastModified></Contents>`;

test.each<['github' | 's3' | 'webdav', RequestListener]>([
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
])(
  'a %s server that never comes to an end lets the user turn to another one',
  async (provider, answerAll) => {
    const server = createServer((request, answer) => {
      request.resume();
      answerAll(request, answer);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const config = { ...createDefaultCloudSyncConfig('user', ''), provider } as NativeSyncConfig;
    Object.assign(config.github, { repository: `${address}/ada/library`, token: 't' });
    Object.assign(config.s3, { endpoint: address, bucket: 'b', accessKeyId: 'k', secretAccessKey: 's' });
    Object.assign(config.webdav, { url: address });
    const calls = createTransportCalls({
      serverKeys: createServerKeys('/nowhere'),
      locate: async (uri) => uri,
    });

    vi.useFakeTimers({
      toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'],
    });
    let isOver = false;
    const upload = calls.uploadSyncRemote(config, { data: 'x' } as never, null).finally(() => {
      isOver = true;
    });
    const failure = expect(upload).rejects.toThrow();
    for (let seconds = 0; !isOver && seconds < 3600; seconds++) {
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
