import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { AppError } from '#core/errors/app-error.ts';
import { hostedCall, sendHostedCallsTo } from '#platform/hosted-call.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { sharedState } from '#platform/shared-state.ts';
import { createHostCore, type OpenHostCore } from './create-host-core.ts';
import { createLinkServer, type LinkServer } from './link-server.ts';

class PickyError extends AppError {
  override name = 'PickyError';
  readonly code = 'too_small';
}

const [begun, aborted] = [vi.fn(), vi.fn()];

// A module as the page's build finds it, with all that a hosted function can meet.
vi.mock('./hosted-modules.ts', () => ({
  hostedModules: {
    'some.host.ts': async () => ({
      join: async (first: string, second = 'default', third: string | null = 'last') =>
        [first, second, third].join(),
      repeat: async (texts: string[], count: number) => texts.flatMap((text) => Array(count).fill(text)),
      refuse: async () => {
        throw new PickyError('errors:apiStatus', { status: 7 }, { cause: new TypeError('inner') });
      },
      wait: (_first: string, _second: string | undefined, signal: AbortSignal) =>
        new Promise((_, reject) => {
          begun();
          signal.addEventListener('abort', () => {
            aborted();
            reject(signal.reason);
          });
        }),
    }),
  },
}));

let folder: string;
let core: OpenHostCore;
let link: LinkServer;
let page: LinkedHost;
let address: string;
let cut: () => void;
let mend: () => Promise<void>;
const cleanups: (() => unknown)[] = [];

beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await mkdtemp(join(tmpdir(), 'velmora-logic-'));
  core = await createHostCore({ dataFolder: folder });
  link = createLinkServer(core);
  const sockets = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false });
  sockets.on('connection', link.accept);
  await once(sockets, 'listening');
  const open = new Set<Socket>();
  const wire = createServer((near) => {
    const far = connect((sockets.address() as AddressInfo).port, '127.0.0.1');
    for (const socket of [near, far]) open.add(socket.on('error', () => {}));
    near.pipe(far).pipe(near);
  }).listen(0, '127.0.0.1');
  await once(wire, 'listening');
  const { port } = wire.address() as AddressInfo;
  cut = () => {
    wire.close();
    for (const socket of open) socket.destroy();
  };
  mend = async () => {
    await once(wire.listen(port, '127.0.0.1'), 'listening');
  };
  address = `ws://127.0.0.1:${port}`;
  page = await connectToHost({ url: address });
  sendHostedCallsTo(page);
  cleanups.push(() => sockets.close(), cut);
});

afterAll(async () => {
  page.close();
  await link.close();
  for (const cleanup of cleanups) cleanup();
  await core.close();
  await rm(folder, { recursive: true });
});

const call = (name: string, ...args: unknown[]) => hostedCall('some.host.ts', name)(...args);

test('arguments arrive as they were given, also those that are left out, and long ones let others pass', async () => {
  expect(await call('join', 'a')).toBe('a,default,last');
  expect(await call('join', 'a', undefined, null)).toBe('a,default,');

  const ended: string[] = [];
  const text = 'é"\n'.repeat(40_000);
  const long = call('repeat', [text], 40).then((texts) => {
    ended.push('long');
    return texts as string[];
  });
  await call('join', 'x').then(() => ended.push('short'));
  expect((await long).every((each) => each === text)).toBe(true);
  expect(await long).toHaveLength(40);
  expect(ended).toEqual(['short', 'long']);
});

test("the app's own errors stay what they are, and a cancelled call ends on both sides", async () => {
  const error = await call('refuse').catch((thrown) => thrown);
  expect(error).toBeInstanceOf(AppError);
  expect(error).toMatchObject({
    name: 'PickyError',
    code: 'too_small',
    translationKey: 'errors:apiStatus',
    values: { status: 7 },
    cause: { name: 'TypeError', message: 'inner' },
  });

  const stop = new AbortController();
  const waiting = call('wait', 'a', undefined, stop.signal);
  await vi.waitFor(() => expect(begun).toHaveBeenCalledOnce());
  stop.abort();
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' });
  await vi.waitFor(() => expect(aborted).toHaveBeenCalledOnce());
});

test.each([
  ['some.host.ts', 'constructor'],
  ['some.host.ts', '__proto__'],
  ['some.host.ts', 'toString'],
  ['some.host.ts', 'other'],
  ['constructor', 'name'],
  ['__proto__', 'toString'],
  ['core/database/velmora-database.ts', 'openVelmoraDatabase'],
])('a page reaches nothing but what hosted modules export: %s %s', async (module, name) => {
  await expect(hostedCall(module, name)()).rejects.toThrow("A page can't call");
});

test('a state that changes while the line is down arrives once, as it is by then', async () => {
  const state = sharedState('test/count', 0);
  state.set(1);
  await vi.waitFor(() => expect(page.states.get()).toMatchObject({ 'test/count': 1 }));
  const seen: unknown[] = [];
  page.states.listen((states) => seen.push(states['test/count']));
  cut();
  await vi.waitFor(() => expect(link.hasPage()).toBe(false));
  for (let count = 2; count <= 50; count += 1) state.set(count);
  await mend();
  await vi.waitFor(() => expect(seen).toEqual([50]));

  // Another page begins with it.
  const next = await connectToHost({ url: address });
  expect(next.states.get()).toMatchObject({ 'test/count': 50 });
  next.close();
});
