import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type StartedHost, startHost } from './start-host.ts';

let folder: string;
let host: StartedHost;
const onNewAddress = vi.fn();

beforeEach(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await mkdtemp(join(tmpdir(), 'velmora-host-'));
  await mkdir(join(folder, 'dist/assets'), { recursive: true });
  await writeFile(join(folder, 'dist/index.html'), 'the app');
  await writeFile(join(folder, 'dist/assets/a-1.js'), 'x');
  await start(0);
});

afterEach(async () => {
  await host.close();
  await rm(folder, { recursive: true });
  onNewAddress.mockReset();
});

async function start(port: number): Promise<void> {
  const dataFolder = join(folder, 'data');
  host = await startHost({ dataFolder, port, pageFolder: join(folder, 'dist'), onNewAddress });
}

interface Answer {
  status: number;
  body: string;
  headers: Record<string, string | string[] | undefined>;
}

/** `fetch` would not let us name a foreign host. */
async function ask(path: string, headers: Record<string, string> = {}): Promise<Answer> {
  const sent = request(new URL(path, host.address), { headers });
  sent.end();
  const [answer] = await once(sent, 'response');
  let body = '';
  for await (const piece of answer) body += piece;
  return { status: answer.statusCode, body, headers: answer.headers };
}

/** What a browser holds after it has opened the address. */
async function enter(address = host.address) {
  const { status, body, headers } = await ask(address);
  const cookie = headers['set-cookie']?.[0]?.split(';')[0] ?? '';
  return { status, cookie, key: /data-key="([^"]+)"/.exec(body)?.[1] ?? '' };
}

async function link(key: string, headers: Record<string, string>): Promise<string> {
  const address = new URL(`/link?key=${key}`, host.address);
  const socket = new WebSocket(String(address).replace('http', 'ws'), { headers });
  const outcome = await once(socket, 'open').then(
    () => 'open',
    (error) => error.message,
  );
  socket.terminate();
  return outcome;
}

test('only a browser that was let in reaches the app, its files and the link', async () => {
  const { cookie, key } = await enter();
  const { origin } = new URL(host.address);
  const fine = { cookie, origin };
  const refused: Record<string, string>[] = [
    { origin },
    { cookie: `${cookie}x`, origin },
    { cookie, origin: 'http://evil.example' },
    { cookie, origin: 'http://127.0.0.1:1' },
    { cookie, origin: 'null' },
    { cookie, origin: `http://evil.example:${host.address.split(':')[2]}`, host: 'evil.example' },
    { cookie, origin: 'http://127.0.0.1.evil.example', host: '127.0.0.1.evil.example' },
  ];
  for (const headers of refused) {
    for (const path of ['/', '/assets/a-1.js', `/file?key=${key}`])
      expect((await ask(path, headers)).status, `${path} ${JSON.stringify(headers)}`).toBeOneOf([401, 403]);
    expect(await link(key, headers), JSON.stringify(headers)).toContain('403');
  }
  expect(await link('', fine)).toContain('403');
  expect(await link(key, { cookie })).toContain('403');
  expect((await ask('/file?uri=', fine)).status).toBe(403);

  expect(await ask('/', fine)).toMatchObject({ status: 200, body: 'the app' });
  expect(await link(key, fine)).toBe('open');
  // Through a tunnel the browser sees another port, and keeps a cookie of its own for it.
  const tunnel = { cookie: cookie.replace(/-\d+=/, '-8000='), host: '127.0.0.1:8000' };
  expect(await link(key, { ...tunnel, origin: 'http://127.0.0.1:8000' })).toBe('open');
  // Loading the app ends the sessions of the page before, so another site may only ask for it.
  for (const site of ['cross-site', 'same-site'])
    expect((await ask('/', { ...fine, 'sec-fetch-site': site })).body).toContain('Open Velmora?');
});

test('a code works once, and a new address shows when somebody stands without one', async () => {
  await ask('/');
  await ask(host.address, { 'sec-purpose': 'prefetch;prerender' });
  expect(onNewAddress).not.toHaveBeenCalled();
  const { cookie } = await enter();
  expect(cookie).not.toBe('');
  expect((await enter()).cookie).toBe('');
  expect(await ask(host.address, { cookie })).toMatchObject({ status: 303, headers: { location: '/' } });
  await ask('/');
  expect(onNewAddress).toHaveBeenCalledTimes(1);
  expect((await enter(onNewAddress.mock.lastCall?.[0])).cookie).toBe(cookie);
  expect((await enter(host.browserAddress)).cookie).toBe(cookie);

  const code = new URL(host.address).searchParams.get('code') ?? '';
  const [expiry = '', ...rest] = code.split('.');
  const later = [(Number.parseInt(expiry, 36) + 1).toString(36), ...rest].join('.');
  for (const forged of [later, '..', 'x', ''])
    expect((await ask(`/?code=${forged}`)).headers).not.toHaveProperty('set-cookie');
});

test('a login outlives the host, whose old codes do not', async () => {
  const { cookie, key } = await enter();
  const { origin, port } = new URL(host.address);
  const unused = host.browserAddress;
  await host.close();
  await start(Number(port));
  expect(new URL(host.address).port).toBe(port);
  expect(await link(key, { cookie, origin })).toBe('open');
  expect((await enter(unused)).cookie).toBe('');
});

test('what strangers have put into a file cannot run', async () => {
  const { cookie, key } = await enter();
  const directory = `file://${join(folder, 'data/private')}`;
  await writeFile(join(folder, 'data/private/a b.svg'), '<svg/>');
  await writeFile(join(folder, 'data/private/a.html'), '<script>');
  await writeFile(join(folder, 'data/secret'), 'x');
  const load = (uri: string) => ask(`/file?key=${key}&uri=${encodeURIComponent(uri)}`, { cookie });

  const picture = await load(`${directory}/a%20b.svg`);
  expect(picture).toMatchObject({ body: '<svg/>', headers: { 'content-type': 'image/svg+xml' } });
  expect(picture.headers['content-security-policy']).toContain('sandbox;');
  expect((await load(`${directory}/a.html`)).headers).toMatchObject({
    'content-type': 'application/octet-stream',
    'content-disposition': expect.stringContaining('attachment'),
  });
  for (const uri of [
    `${directory}/../secret`,
    directory,
    '/etc/passwd',
    'content://velmora/downloads/..%2F..',
  ])
    expect((await load(uri)).status, uri).toBe(404);
});
