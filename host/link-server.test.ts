import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { awayLimit } from '#contract/link.ts';
import type { HostFacts } from '#contract/platform/device.ts';
import { outputCredit } from '#contract/ssh/session.ts';
import { createRandom } from '#lab/fuzz/random.ts';
import { hostCalls } from '#platform/host-calls.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import { createObserved } from '#platform/observed.ts';
import { order } from '#platform/order.ts';
import { sharedState } from '#platform/shared-state.ts';
import type { HostCore } from './host-core.ts';
import { createLinkServer, socketOptions } from './link-server.ts';

const cleanups: (() => unknown)[] = [];
afterEach(async () => {
  for (const cleanup of cleanups.splice(0).reverse()) await cleanup();
});

/** Half an engine: it remembers what is written, echoes it, and keeps one file. */
function createCore() {
  const listeners = new Map<string, Set<(event: never) => void>>();
  const emit = (name: string, event: unknown) => {
    for (const listener of listeners.get(name) ?? []) listener(event as never);
  };
  const written: string[] = [];
  const acknowledged: [string, number][] = [];
  let file: unknown = new Uint8Array();
  const core = {
    facts: createObserved({ locales: ['en'], storedLogos: ['a.png'] } as unknown as HostFacts),
    listen(service: string, name: string, listener: (event: never) => void) {
      const channel = `${service}.${name}`;
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener));
      return () => listeners.get(channel)?.delete(listener);
    },
    linkChanged() {},
    pageGone: vi.fn(async () => {}),
    endSessions: vi.fn(async () => {}),
    services: {
      VelmoraSSH: {
        async write(sessionId: string, text: string) {
          written.push(text);
          emit('VelmoraSSH.onData', { sessionId, stream: 'output', data: text });
        },
        acknowledgeOutput: (sessionId: string, characters: number) =>
          acknowledged.push([sessionId, characters]),
        async writeSFTPFile(_session: string, _path: string, content: string) {
          file = content;
        },
        readSFTPFile: async () => file,
        listSFTPDirectory: async () => listed,
      },
      files: {
        async writeBytes(_uri: string, bytes: Uint8Array) {
          file = bytes;
        },
        readBytes: async () => file,
      },
      logic: { call: async (_module: string, _name: string, [[text]]: [[string]]) => written.push(text) },
      pageNotes: { write: async () => {} },
      http: {
        request: (_request: unknown, signal: AbortSignal) =>
          new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
      },
    },
  };
  return { core: core as unknown as HostCore, spies: core, emit, written, acknowledged };
}

async function startHost(core: HostCore) {
  const link = createLinkServer(core);
  const sockets = new WebSocketServer({ ...socketOptions, host: '127.0.0.1', port: 0 });
  sockets.on('connection', link.accept);
  await once(sockets, 'listening');
  const stop = async () => {
    await link.close();
    await new Promise((resolve) => sockets.close(resolve));
  };
  cleanups.push(stop);
  return { link, stop, port: (sockets.address() as AddressInfo).port };
}

/** A way to the host that can break or be slow. `onConnection` gets both ends of each connection. */
async function startWire(hostPort: () => number, onConnection: (page: Socket, host: Socket) => void) {
  const open = new Set<Socket>();
  let isCut = false;
  const wire: Server = createServer((page) => {
    if (isCut) {
      page.destroy();
      return;
    }
    const host = connect(hostPort(), '127.0.0.1');
    for (const [socket, other] of [
      [page, host],
      [host, page],
    ] as const) {
      open.add(socket);
      socket.on('error', () => {});
      socket.on('close', () => {
        open.delete(socket);
        other.destroy();
      });
    }
    onConnection(page, host);
  });
  wire.listen(0, '127.0.0.1');
  await once(wire, 'listening');
  const cut = () => {
    isCut = true;
    for (const socket of open) socket.destroy();
  };
  cleanups.push(() => {
    cut();
    wire.close();
  });
  return {
    cut,
    mend: () => {
      isCut = false;
    },
    port: (wire.address() as AddressInfo).port,
  };
}

const pipe = (page: Socket, host: Socket) => void page.pipe(host).pipe(page);

async function openPage(port: number): Promise<LinkedHost> {
  const page = await connectToHost({ url: `ws://127.0.0.1:${port}` });
  cleanups.push(() => page.close());
  return page;
}

const stateOf = (page: LinkedHost, state: string) =>
  vi.waitFor(() => expect(page.state.get()).toBe(state), 5000);

test.each([1, 2, 3])(
  'nothing is lost, repeated or swapped while the wire breaks at random bytes (%i)',
  async (seed) => {
    const { number: random } = createRandom(seed);
    const { core, written } = createCore();
    const host = await startHost(core);
    let breaks = 0;
    const wire = await startWire(
      () => host.port,
      (page, host) => {
        let left = 400 + random(300_000);
        const carry = (from: Socket, to: Socket) =>
          from.on('data', (data) => {
            to.write(data.subarray(0, left));
            left -= data.length;
            if (left > 0) return;
            breaks += 1;
            // The two ends learn of it at different times.
            from.destroy();
          });
        carry(page, host);
        carry(host, page);
      },
    );
    const page = await openPage(wire.port);
    const output: string[] = [];
    page.listen('VelmoraSSH', 'onData', ({ data }) => output.push(data));

    const texts = Array.from({ length: 1500 }, (_, index) => `${index} ${'é😀\u{feff}x'.repeat(random(60))}`);
    const bytes = new Uint8Array(1_500_000).map(() => random(256));
    const file = page
      .call('files', 'writeBytes', ['file:///f', bytes])
      .then(() => page.call('files', 'readBytes', ['file:///f']));
    const sent: string[] = [];
    await Promise.all(
      texts.map(async (text, index) => {
        // In small groups, so that breaks fall into idle moments too. A busy machine may swap groups.
        await new Promise((resolve) => setTimeout(resolve, Math.floor(index / 50) * 10));
        sent.push(text);
        await page.call('VelmoraSSH', 'write', ['s', text]);
      }),
    );
    expect(Buffer.compare(await file, bytes)).toBe(0);
    expect(written).toEqual(sent);
    await vi.waitFor(() => expect(output.join('')).toBe(sent.join('')));
    expect(breaks).toBeGreaterThan(15);
  },
);

test.each([70_000, 200_000, 600_000])(
  'a long message arrives over a line that breaks every %i bytes, and nothing of it comes twice',
  async (unbroken) => {
    const { core, emit, written } = createCore();
    const host = await startHost(core);
    let carried = 0;
    const wire = await startWire(
      () => host.port,
      (page, host) => {
        let left = unbroken;
        for (const [from, to] of [
          [page, host],
          [host, page],
        ] as const) {
          from.on('data', (data) => {
            const some = data.subarray(0, left);
            to.write(some);
            carried += some.length;
            left -= some.length;
            if (left > 0) return;
            // What has been carried arrives.
            from.pause();
            setTimeout(() => from.destroy(), 10);
          });
        }
      },
    );
    const page = await openPage(wire.port);
    const { number: random } = createRandom(unbroken);
    // Letters that can't be packed.
    const text = Array.from({ length: unbroken * 8 }, () => String.fromCharCode(32 + random(95))).join('');
    const screens: string[] = [];
    page.listen('VelmoraSSH', 'onScreen', (screen) => screens.push(screen.text));
    emit('VelmoraSSH.onScreen', { screenId: 'terminal', text });
    await vi.waitFor(() => expect(screens).toHaveLength(1), 20_000);
    expect(screens[0] === text).toBe(true);
    await page.call('VelmoraSSH', 'write', ['s', text]);
    expect(written[0] === text).toBe(true);
    // To the host, back as its echo, and as a screen. Of what was underway when it broke, each end lacks some.
    expect(carried).toBeLessThan(3 * text.length * 1.6);
  },
);

test('of what the page has, only that travels which has changed', async () => {
  const { core } = createCore();
  const host = await startHost(core);
  let carried = 0;
  const wire = await startWire(
    () => host.port,
    (page, host) => {
      pipe(page, host);
      host.on('data', ({ length }) => {
        carried += length;
      });
    },
  );
  const page = await openPage(wire.port);
  const records = Array.from({ length: 600 }, (_, id) => ({
    id,
    name: `upload ${id}`,
    share: 0,
    size: 2000,
  }));
  const state = sharedState<unknown[]>('test/uploads', []);
  cleanups.push(() => state.set([]));
  const list = () => page.call('VelmoraSSH', 'listSFTPDirectory', ['s', '/']);
  cleanups.push(() => {
    listed = listing;
  });
  const changes: [string, (items: object[]) => object[]][] = [
    ['nothing', (items) => [...items]],
    ['one', (items) => items.with(300, { ...items[300], name: 'changed' })],
    ['two gone, one new', (items) => [{ id: -1, name: 'new' }, ...items.toSpliced(40, 1).slice(0, -1)]],
    ['another order', (items) => [...items.slice(500), ...items.slice(0, 500)]],
  ];
  state.set(records);
  await list();
  for (const [what, change] of changes) {
    await vi.waitFor(() => expect(page.states.get()['test/uploads']).toEqual(state.get()));
    carried = 0;
    state.set(change(state.get() as object[]));
    listed = { ...listed, entries: change(listed.entries) as typeof listed.entries };
    expect(await list()).toEqual(listed);
    await vi.waitFor(() => expect(page.states.get()['test/uploads']).toEqual(state.get()));
    expect(carried, what).toBeLessThan(1000);
  }
});

test('an order is carried out at once or never, and all else waits', async () => {
  const { core, spies, written } = createCore();
  const host = await startHost(core);
  let isStuck = false;
  const stuck: (() => void)[] = [];
  const wire = await startWire(
    () => host.port,
    (page, host) => {
      const carry = (from: Socket, to: Socket) =>
        from.on('data', (data) => {
          if (isStuck) stuck.push(() => to.write(data));
          else to.write(data);
        });
      carry(page, host);
      carry(host, page);
    },
  );
  const page = await openPage(wire.port);
  const { write } = hostCalls(page, 'VelmoraSSH', ['write']);
  const type = (text: string) => order(write)('s', text);
  let slept = 0;
  const { now } = Date;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + slept);
  cleanups.push(() => vi.restoreAllMocks());
  const sleep = (milliseconds: number) => {
    slept += milliseconds;
  };
  const away = async (work: () => void, milliseconds: number) => {
    wire.cut();
    await vi.waitFor(() => expect(host.link.hasPage()).toBe(false));
    work();
    sleep(milliseconds);
    wire.mend();
    await stateOf(page, 'connected');
  };

  /** Codes of those that have failed. */
  let ends = Promise.resolve<unknown[]>([]);
  const endsOf = async (calls: Promise<unknown>[]) =>
    (await Promise.allSettled(calls)).map((end) => end.status === 'rejected' && end.reason.code);

  await away(() => {
    ends = endsOf([type('soon')]);
  }, 3000);
  expect(await ends).toEqual([false]);
  expect(written).toEqual(['soon']);

  // The page sleeps for an hour. Half a command would be another one.
  await away(() => {
    const first = type('reb');
    sleep(3_600_000);
    ends = endsOf([first, write('s', 'saved'), type('oot')]);
  }, 0);
  expect(await ends).toEqual(['order_lapsed', false, 'order_lapsed']);
  expect(written).toEqual(['soon', 'saved']);
  expect(page.lapsedOrders.get()).toBe(2);

  // They have left the page, and are stuck in the tunnel behind its word that the last answer has come.
  isStuck = true;
  await vi.waitFor(() => expect(stuck).not.toHaveLength(0));
  ends = endsOf([type('late'), type('later')]);
  await vi.waitFor(() => expect(stuck.length).toBeGreaterThan(1));
  sleep(10_000);
  isStuck = false;
  for (const release of stuck.splice(0)) release();
  expect(await ends).toEqual(['order_lapsed', 'order_lapsed']);

  // The host has begun with it when the line breaks.
  const { promise, resolve } = Promise.withResolvers<void>();
  const begun = vi.spyOn(spies.services.VelmoraSSH, 'write').mockImplementation(() => promise);
  const restart = type('restart');
  await vi.waitFor(() => expect(begun).toHaveBeenCalled());
  await away(resolve, 60_000);
  await restart;
  expect(begun).toHaveBeenCalledOnce();
  expect(written).toEqual(['soon', 'saved']);
});

test('to stop does not overtake the long order that it means', async () => {
  const { core, written } = createCore();
  const host = await startHost(core);
  const page = await openPage(host.port);
  const question = 'a line of a log\n'.repeat(50_000);
  const tell = (text: string, isOrder: boolean) =>
    page.call('logic', 'call', ['chat', 'tell', [[text]]], undefined, isOrder);
  // It is wanted however late it comes.
  await Promise.all([tell(question, true), tell('stop', false)]);
  expect(written.map(({ length }) => length)).toEqual([question.length, 4]);
});

test('an order waits for its host as long when that has been away for hours', async () => {
  const { core, written } = createCore();
  const host = await startHost(core);
  const wire = await startWire(() => host.port, pipe);
  const page = await openPage(wire.port);
  const { write } = hostCalls(page, 'VelmoraSSH', ['write']);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  cleanups.push(() => vi.useRealTimers());
  wire.cut();
  while (page.state.get() === 'connected') await new Promise(setImmediate);
  const lapsed = { code: 'order_lapsed' };
  const first = expect(order(write)('s', 'first')).rejects.toMatchObject(lapsed);
  await vi.advanceTimersByTimeAsync(10_000);
  await first;
  expect(page.state.get()).toBe('away');
  // It may build on the first.
  await expect(order(write)('s', 'second')).rejects.toMatchObject(lapsed);
  await vi.advanceTimersByTimeAsync(10_000);
  // Who unlocks his phone types before the page has found its host again.
  const soon = order(write)('s', 'soon');
  await vi.advanceTimersByTimeAsync(9000);
  wire.mend();
  page.reconnectNow();
  await soon;
  expect(written).toEqual(['soon']);
});

test('one page is the app: a new one takes over, an old one that wakes up does not', async () => {
  const { core, spies } = createCore();
  const host = await startHost(core);
  const wire = await startWire(() => host.port, pipe);
  const first = await openPage(wire.port);
  const sleeping = await openPage(wire.port);
  await stateOf(first, 'taken-over');
  expect(spies.pageGone).toHaveBeenCalledTimes(1);
  await expect(first.call('files', 'readBytes', [''])).rejects.toThrow('connection closed');

  wire.cut();
  const newest = await openPage(host.port);
  wire.mend();
  await stateOf(sleeping, 'taken-over');
  expect(newest.state.get()).toBe('connected');

  // Its sessions wait for days.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  cleanups.push(() => vi.useRealTimers());
  newest.close();
  while (host.link.hasPage()) await new Promise(setImmediate);
  await vi.advanceTimersByTimeAsync(awayLimit - 1000);
  expect(spies.endSessions).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(spies.endSessions).toHaveBeenCalledOnce();
  // What is left goes in its time, though nobody comes.
  await vi.advanceTimersByTimeAsync(2 * awayLimit);
  expect(spies.endSessions).toHaveBeenCalledTimes(3);
  expect(spies.pageGone).toHaveBeenCalledTimes(3);
});

test('a page goes on where it takes over again, and with a restarted host', async () => {
  const { core, emit, written } = createCore();
  let host = await startHost(core);
  const wire = await startWire(() => host.port, pipe);
  const page = await openPage(wire.port);
  const output: string[] = [];
  page.listen('VelmoraSSH', 'onData', ({ data }) => output.push(data));
  const beginnings: unknown[] = [];
  page.states.listen((states) => beginnings.push(states));
  const ask = () => {
    const request = { method: 'GET', url: '', timeoutMs: 0, redirect: 'follow' } as const;
    const call = page.call('http', 'request', [request], new AbortController().signal);
    return expect(call).rejects.toThrow('connection closed');
  };
  const write = (text: string) => page.call('VelmoraSSH', 'write', ['s', text]);

  await write('1');
  let unanswered = ask();
  const other = await openPage(host.port);
  await stateOf(page, 'taken-over');
  await unanswered;
  await expect(write('into the other one')).rejects.toThrow('connection closed');
  page.takeOver();
  // Before there is a line again.
  await write('2');
  await stateOf(other, 'taken-over');

  unanswered = ask();
  await host.stop();
  wire.cut();
  host = await startHost(core);
  wire.mend();
  await unanswered;
  await write('3');
  expect([written, output]).toEqual([
    ['1', '2', '3'],
    ['1', '2', '3'],
  ]);
  expect(beginnings).toHaveLength(2);

  // A link that opened the app waits for the page that it opens.
  page.close();
  while (host.link.hasPage()) await new Promise(setImmediate);
  emit('browser.onDeepLink', { route: 'active-terminal' });
  const next = await openPage(host.port);
  const seen = vi.fn();
  next.listen('browser', 'onDeepLink', seen);
  await vi.waitFor(() => expect(seen).toHaveBeenCalledWith({ route: 'active-terminal' }));
});

test('a line that has died is noticed and replaced within seconds, and one that answers stays', async () => {
  const { core, written } = createCore();
  const host = await startHost(core);
  const ends: Socket[] = [];
  const wire = await startWire(
    () => host.port,
    (page, far) => {
      ends.push(page, far);
      pipe(page, far);
    },
  );
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
    shouldAdvanceTime: true,
  });
  cleanups.push(() => vi.useRealTimers());
  const page = await openPage(wire.port);
  const { write } = hostCalls(page, 'VelmoraSSH', ['write']);
  const strand = () => {
    for (const end of ends.splice(0)) end.pause().unpipe();
  };

  // Who reads.
  for (const end of ends) end.pause();
  vi.advanceTimersByTime(14_000);
  expect(page.state.get()).toBe('silent');
  for (const end of ends) end.resume();
  await stateOf(page, 'connected');

  // Who comes back to the page, with a line that has outlived it.
  for (const text of ['a', 'b']) {
    page.reconnectNow();
    page.reconnectNow();
    vi.advanceTimersByTime(2000);
    await write('s', text);
  }
  expect(ends).toHaveLength(2);

  // With one that hasn't.
  strand();
  page.reconnectNow();
  vi.advanceTimersByTime(3000);
  expect(page.state.get()).toBe('reconnecting');
  await order(write)('s', 'c');

  // Who types.
  strand();
  const typed = order(write)('s', 'd');
  vi.advanceTimersByTime(4000);
  expect(page.state.get()).toBe('silent');
  vi.advanceTimersByTime(2000);
  await typed;
  expect(written).toEqual(['a', 'b', 'c', 'd']);
});

test('failures keep what the app reads in them, and a cancelled call ends at once', async () => {
  const { core, spies } = createCore();
  const host = await startHost(core);
  const page = await openPage(host.port);
  const cause = Object.assign(new TypeError('inner'), { code: 'EACCES' });
  const details = { host: 'a', port: 22 };
  const failure = Object.assign(new Error('refused', { cause }), {
    code: 'ECONNREFUSED',
    status: 403,
    details,
  });
  const cyclic: Record<string, unknown> = {};
  cyclic.self = cyclic;
  let deep: Error = new Error('7');
  for (let depth = 6; depth >= 0; depth -= 1) deep = new Error(String(depth), { cause: deep });

  const fail = (error: unknown) => {
    spies.services.files.readBytes = () => Promise.reject(error);
    return page.call('files', 'readBytes', ['']).then(
      () => expect.unreachable(),
      (received) => received,
    );
  };
  const received = await fail(failure);
  expect(received).toMatchObject({ message: 'refused', code: 'ECONNREFUSED', status: 403, details });
  expect(received.cause).toBeInstanceOf(Error);
  expect(received.cause).toMatchObject({ name: 'TypeError', message: 'inner', code: 'EACCES' });
  expect(await fail('plain')).toMatchObject({ message: 'plain' });
  expect(
    await fail(Object.assign(new AggregateError([failure, 'plain']), { code: 'ETIMEDOUT', details: cyclic })),
  ).toMatchObject({
    message: 'ETIMEDOUT',
    errors: [{ message: 'refused', code: 'ECONNREFUSED', cause: { code: 'EACCES' } }, { message: 'plain' }],
  });
  let depth = 0;
  for (let error = await fail(deep); error.cause; error = error.cause) depth += 1;
  expect(depth).toBe(6);

  const stop = new AbortController();
  const aborted = vi.fn();
  spies.services.http.request = (_request, signal) => {
    signal.addEventListener('abort', aborted);
    return new Promise(() => {});
  };
  const request = { method: 'GET', url: '', timeoutMs: 0, redirect: 'follow' } as const;
  const call = page.call('http', 'request', [request], stop.signal);
  setTimeout(() => stop.abort(), 20);
  await expect(call).rejects.toThrow(expect.objectContaining({ name: 'AbortError' }));
  await vi.waitFor(() => expect(aborted).toHaveBeenCalled());
});

const listing = {
  path: '/',
  entries: Array.from({ length: 50_000 }, (_, count) => ({ name: `file ${count}`, path: `/file ${count}` })),
};

let listed = listing;

test('a keystroke waits for no file, draft or long list', async () => {
  const { core } = createCore();
  const host = await startHost(core);
  // 20 MB a second each way, as through a tunnel: the file alone takes more than a second.
  const wire = await startWire(
    () => host.port,
    (page, host) => {
      for (const [from, to] of [
        [page, host],
        [host, page],
      ] as const) {
        from.on('data', (data) => {
          to.write(data);
          from.pause();
          setTimeout(() => from.resume(), data.length / 20_000);
        });
      }
    },
  );
  const page = await openPage(wire.port);
  const text = 'QUJD'.repeat(3_000_000);
  let isDone = false;
  const transfer = page
    .call('VelmoraSSH', 'writeSFTPFile', ['s', '/f', text])
    .then(() =>
      Promise.all([
        page.call('VelmoraSSH', 'readSFTPFile', ['s', '/f']),
        page.call('VelmoraSSH', 'listSFTPDirectory', ['s', '/']),
      ]),
    )
    .finally(() => {
      isDone = true;
    });
  const began = performance.now();
  const waits: number[] = [];
  while (!isDone) {
    const start = performance.now();
    await page.call('VelmoraSSH', 'write', ['s', 'x']);
    waits.push(performance.now() - start);
  }
  const [file, list] = await transfer;
  expect(file === text).toBe(true);
  expect(list).toEqual(listing);
  waits.sort((a, b) => a - b);
  expect(waits.length).toBeGreaterThan(10);
  expect(waits[Math.floor(waits.length / 2)]).toBeLessThan((performance.now() - began) / 10);

  const ends = [
    page.call('pageNotes', 'write', ['unsaved-edits', 's', { text }]).then(() => 'draft'),
    page.call('VelmoraSSH', 'write', ['s', 'x']).then(() => 'keystroke'),
  ];
  expect(await Promise.race(ends)).toBe('keystroke');
  await Promise.all(ends);
});

test('credit goes back to the session, and a page that was away gets only the newest of each report', async () => {
  const { core, emit, acknowledged } = createCore();
  const host = await startHost(core);
  const wire = await startWire(() => host.port, pipe);
  const page = await openPage(wire.port);
  const seen: unknown[] = [];
  page.listen('VelmoraSSH', 'onData', ({ sessionId, data }) => {
    seen.push([sessionId, data.length]);
    // The last one may still be on its way at the end.
    page.call('VelmoraSSH', 'acknowledgeOutput', [sessionId, data.length]).catch(() => {});
  });
  page.listen('downloads', 'onProgress', ({ written }) => seen.push(written));
  page.listen('VelmoraSSH', 'onScreenLine', ({ text }) => seen.push(text));

  wire.cut();
  await vi.waitFor(() => expect(host.link.hasPage()).toBe(false));
  for (let written = 1; written <= 1000; written += 1) emit('downloads.onProgress', { id: 'd', written });
  emit('VelmoraSSH.onData', { sessionId: 's', screenId: 'terminal', data: 'é'.repeat(outputCredit) });
  emit('VelmoraSSH.onScreenLine', { screenId: 'terminal', text: 'the last event' });
  (core.facts as ReturnType<typeof createObserved<HostFacts>>).set({
    ...core.facts.get(),
    storedLogos: ['b.png'],
  });
  wire.mend();
  await vi.waitFor(() => expect(seen.at(-1)).toBe('the last event'));
  expect(seen[0]).toBe(1000);
  const total = (pairs: [string, number][]) => pairs.reduce((sum, [, length]) => sum + length, 0);
  expect(total(seen.slice(1, -1) as [string, number][])).toBe(outputCredit);
  await vi.waitFor(() => expect(total(acknowledged)).toBe(outputCredit));
  expect(page.facts.get()).toMatchObject({ locales: ['en'], storedLogos: ['b.png'] });
});
