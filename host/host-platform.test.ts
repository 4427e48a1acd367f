import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import type { Platform } from '#contract/platform.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { createModuleRegistry } from '#platform/module-registry.ts';
import { withoutPage } from '#platform/no-page.ts';
import { createHostCore, type OpenHostCore } from './create-host-core.ts';
import { connectDirectly } from './direct-connection.ts';
import { createLinkServer, type LinkServer } from './link-server.ts';

// The platform as a page has it: over the link, with the real host behind.

let folder: string;
let core: OpenHostCore;
let server: LinkServer;
let sockets: WebSocketServer;
let page: LinkedHost;
let app: Platform;

beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await mkdtemp(join(tmpdir(), 'velmora-platform-'));
  core = await createHostCore({
    dataFolder: join(folder, 'data'),
    downloadsFolder: join(folder, 'downloads'),
  });
  server = createLinkServer(core);
  sockets = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  sockets.on('connection', server.accept);
  await once(sockets, 'listening');
  page = await connectToHost({ url: `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}` });
  app = createPlatform(page, withoutPage());
});

afterAll(async () => {
  page.close();
  await server.close();
  sockets.close();
  await core.close();
  await rm(folder, { recursive: true });
});

test('a page reaches neither the database nor what opens sealed texts', async () => {
  for (const [service, name] of [
    ['database', 'open'],
    ['sealing', 'open'],
  ]) {
    await expect(page.call(service as never, name as never, ['velmora-v1.db'] as never)).rejects.toThrow();
  }
});

test('modules offer what this host can do, and some answer at once', async () => {
  const engine = app.modules.find('VelmoraSSH');
  const files = app.modules.find('VelmoraFiles');
  expect(Object.keys(engine ?? {}).sort()).toEqual(
    [...core.facts.get().operations.VelmoraSSH, 'listen'].sort(),
  );
  expect(files?.getPrivateDirectory()).toBe(core.facts.get().privateDirectory);
  expect(app.modules.find('VelmoraUpdater')).not.toHaveProperty('installApk');
  await expect(engine?.write('gone', 'x')).rejects.toThrow('session is not connected');
});

test('files keep their bytes, and a stored logo shows without asking', async () => {
  const logo = `${core.facts.get().privateDirectory.replace(/\/?$/, '/')}asset-logos/%C3%A9%20a.png`;
  const bytes = new Uint8Array(200_000).map((_, index) => index % 251);
  const seen = vi.fn();
  const unlisten = app.storedLogos.listen(seen);
  await app.files.writeBytes(logo, bytes);
  expect(Buffer.compare(await app.files.readBytes(logo), bytes)).toBe(0);
  await app.files.writeBytes(logo, new Uint8Array());
  expect(await app.files.readBytes(logo)).toEqual(new Uint8Array());
  expect(app.storedLogos.get()).toEqual(['é a.png']);
  expect(seen).toHaveBeenCalledTimes(1);
  unlisten();
});

test('a request to a server is cancelled there too', async () => {
  const gone = vi.fn();
  const web = createServer((request) => request.socket.on('close', gone));
  web.listen(0, '127.0.0.1');
  await once(web, 'listening');
  const stop = new AbortController();
  const url = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
  const answer = app.http.request({ method: 'GET', url, timeoutMs: 10_000, redirect: 'follow' }, stop.signal);
  web.once('request', () => stop.abort());
  await expect(answer).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }));
  await vi.waitFor(() => expect(gone).toHaveBeenCalled());
  web.close();
});

test.each([
  ['has no screen', ['listDownloads'], false],
  ['is no phone, as the page is', ['listDownloads', 'openFile'], true],
])('a file goes to the apps of the page where the host %s', async (_, VelmoraFiles, isPhone) => {
  const facts = core.facts.get();
  const operations = { ...facts.operations, VelmoraFiles };
  const host = connectDirectly({ ...core, facts: { ...core.facts, get: () => ({ ...facts, operations }) } });
  const share = { text: vi.fn(), file: vi.fn() };
  const uri = 'content://velmora/downloads/a%20b.txt';
  const call = vi.spyOn(host, 'call');
  await createModuleRegistry(host, { share, isPhone }).find('VelmoraFiles')?.openFile(uri);
  expect(share.file).toHaveBeenCalledExactlyOnceWith('a b.txt', uri, '');
  expect(share.file).toHaveBeenCalledAfter(call);
});
