import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { DownloadProgress } from '#contract/platform/files.ts';
import { createDownloadService } from './download-service.ts';
import { httpClient } from './http-client.ts';

let folder: string;
let server: Server;
let address: string;
/** What the server offers, and how much of an answer it sends before it stalls. */
const offer = { content: 'a'.repeat(100_000), changed: 'Tue, 01 Jul 2025 10:00:00 GMT', stallAfter: 60_000 };
const asked: (string | undefined)[] = [];
const answered = new WeakSet<object>();

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-downloads-'));
  server = createServer((request, response) => {
    if (request.url === '/package') sendPackage(request, response);
    else if (request.url === '/packed') sendPacked(response);
    else if (request.url === '/bits') sendBits(response);
    else if (request.url === '/hints')
      response.socket?.write('HTTP/1.1 103 Early Hints\r\n\r\n'.repeat(1000));
    else if (request.url === '/objects') response.end(`[${'{},'.repeat(300_000)}{}]`);
    else if (request.url === '/moved') response.writeHead(302, { location: '/' }).end('there');
    else if (request.url === '/once') {
      // As if it had closed the idle connection just before.
      if (answered.has(request.socket)) request.socket.resetAndDestroy();
      answered.add(request.socket);
      response.end('there');
    }
    // Any other request waits for ever.
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterAll(async () => {
  server.close();
  server.closeAllConnections();
  await rm(folder, { recursive: true });
});

function sendPackage({ headers }: IncomingMessage, response: ServerResponse): void {
  const { content, changed, stallAfter } = offer;
  asked.push(headers.range);
  const start = headers['if-range'] === changed ? Number(/\d+/.exec(headers.range ?? '')?.[0]) : 0;
  const total = content.length;
  const range = start === total ? `bytes */${total}` : `bytes ${start}-${total - 1}/${total}`;
  response.writeHead(start === total ? 416 : start ? 206 : 200, {
    'last-modified': changed,
    'content-length': total - start,
    ...(start && { 'content-range': range }),
  });
  response.write(content.slice(start, start + stallAfter));
  if (total - start <= stallAfter) response.end();
}

/** 10 kB that unpack into 10 MB. */
const sendPacked = (response: ServerResponse) =>
  response.setHeader('content-encoding', 'gzip').end(gzipSync(Buffer.alloc(10_000_000)));

function sendBits(response: ServerResponse): void {
  response.flushHeaders();
  const send = () =>
    void response.socket?.write('1\r\nx\r\n'.repeat(10_000), (error) => {
      if (!error) send();
    });
  send();
}

test.each([
  ['/packed', 'too long'],
  ['/bits', 'too long'],
  ['/hints', 'does not come to its answer'],
  ['/objects', 'more than fits'],
])('an answer that would hold up all sessions is given up: %s', async (path, reason) => {
  const request = { method: 'GET', redirect: 'manual', timeoutMs: 20_000, url: address + path } as const;
  await expect(httpClient.request(request)).rejects.toThrow(reason);
});

test('a server that closes its connection between requests answers them all', async () => {
  const request = { method: 'POST', redirect: 'manual', timeoutMs: 20_000, url: `${address}/once` } as const;
  for (let count = 0; count < 4; count++)
    expect(await httpClient.request(request)).toMatchObject({ status: 200 });
});

test('a download goes on where it stopped, unless the file on the server is another one by now', async () => {
  const path = join(folder, 'deep/package');
  const reports: DownloadProgress[] = [];
  const places = { locate: async () => path } as Partial<Parameters<typeof createDownloadService>[0]>;
  const downloads = createDownloadService(places as never, (progress) => reports.push(progress));
  let largest = 100_000;
  const get = () => downloads.start('id', `${address}/package`, 'file:///package', largest);

  const stopped = get();
  await vi.waitFor(async () => expect((await stat(path)).size).toBeGreaterThan(0));
  await downloads.cancel('id');
  expect(await stopped).toBeNull();
  const { size } = await stat(path);
  expect(size).toBeLessThan(offer.content.length);

  expect(await get()).toEqual({ uri: 'file:///package' });
  expect(asked.at(-1)).toBe(`bytes=${size}-`);
  expect(await readFile(path, 'utf8')).toBe(offer.content);
  expect(reports.at(-1)).toEqual({ id: 'id', written: 100_000, expected: 100_000 });
  expect(await get()).not.toBeNull();

  Object.assign(offer, { content: 'b'.repeat(50_000), changed: 'Wed, 02 Jul 2025 10:00:00 GMT' });
  await get();
  expect(await readFile(path, 'utf8')).toBe(offer.content);

  Object.assign(offer, { content: 'c'.repeat(50_000), changed: 'Thu, 03 Jul 2025 10:00:00 GMT' });
  largest = 49_999;
  await expect(get()).rejects.toThrow('more than the file has');
});

test('a request tells why it failed, without a word that would hide it or a login', async () => {
  const request = { method: 'GET', redirect: 'manual', timeoutMs: 10_000 } as const;
  const ask = (url: string, timeoutMs = 10_000) => httpClient.request({ ...request, url, timeoutMs });
  expect(await ask(`${address}/moved`)).toMatchObject({
    status: 302,
    headers: { location: '/' },
    body: 'there',
  });
  await expect(ask(`${address}/silent`, 50)).rejects.toThrow(expect.objectContaining({ code: 'ETIMEDOUT' }));
  await expect(ask(`${address}/silent`, 50)).rejects.not.toThrow(/abort|cancel/);
  await expect(ask('http://u:hidden@127.0.0.1/')).rejects.not.toThrow('hidden');
  const closed = createServer().listen(0, '127.0.0.1');
  await once(closed, 'listening');
  const { port } = closed.address() as AddressInfo;
  closed.close();
  await expect(ask(`http://127.0.0.1:${port}`)).rejects.toThrow('ECONNREFUSED');
});

test('no server gets to choose how long a key exchange takes', async () => {
  const options = '-x509 -newkey rsa:2048 -nodes -subj /CN=slow -keyout slow.key -out slow.crt';
  await promisify(execFile)('openssl', ['req', ...options.split(' ')], { cwd: folder });
  const [key, cert] = await Promise.all(['key', 'crt'].map((end) => readFile(join(folder, `slow.${end}`))));
  const limits = { ciphers: 'DHE-RSA-AES128-GCM-SHA256', maxVersion: 'TLSv1.2', dhparam: 'auto' } as const;
  const slow = createSecureServer({ key, cert, ...limits }).listen(0, '127.0.0.1');
  await once(slow, 'listening');
  const url = `https://127.0.0.1:${(slow.address() as AddressInfo).port}`;
  const request = httpClient.request({ method: 'GET', url, timeoutMs: 5000, redirect: 'follow' });
  await expect(request).rejects.toThrow('handshake failure');
  slow.close();
});
