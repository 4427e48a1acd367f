import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer as createWebServer, type IncomingMessage, request } from 'node:http';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { buffer, text } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PortForwardConfig, PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';
import { connectThroughHTTPProxy } from '#modules/velmora-ssh/connection/http-proxy.ts';
import { connectThroughSOCKS5 } from '#modules/velmora-ssh/connection/socks5-proxy.ts';

const { engine, open, events, shows } = createLabEngine();

describe.skipIf(!labWorksHere)('a port forward', () => {
  let lab: Lab;
  const ports: Record<string, string> = {};
  const ids: Record<string, string> = {};
  const closings = (id: string) =>
    events.filter(({ name, event }) => name === 'onClose' && event.sessionId === id);
  const services: Server[] = [];
  let reports: PortForwardRuntime[] = [];
  engine.listen('onPortForwardEvent', (forward) => reports.push(forward));

  beforeAll(async () => {
    lab = await openLab();
    for (const name of ['sshd', 'dropbear']) ports[name] = await lab.start(name);
  });
  beforeEach(async () => {
    reports = [];
    // A test that has lost its connection on a busy machine is repeated with another one.
    for (const [name, port] of Object.entries(ports))
      if (!ids[name] || closings(ids[name]).length > 0)
        ids[name] = await open(port, { notificationPurpose: 'port-forward' });
  });
  afterAll(async () => {
    for (const service of services) service.close();
    await engine.close();
    await lab?.close();
  });

  /** A service on this machine, which is also the server's. */
  async function serve(answer: (caller: Socket) => void): Promise<number> {
    const service = createServer({ allowHalfOpen: true }, (caller) => {
      caller.on('error', () => {});
      answer(caller);
    });
    return listen(service);
  }
  async function listen(service: Server): Promise<number> {
    services.push(service);
    await once(service.listen(0, '127.0.0.1'), 'listening');
    return (service.address() as AddressInfo).port;
  }
  const start = (config: PortForwardConfig, server = 'sshd') =>
    engine.startPortForward(ids[server] as string, config);
  const list = () => engine.listPortForwards();
  const call = (port: number) => connect({ port, host: '127.0.0.1', allowHalfOpen: true });

  const local = (targetPort: number): PortForwardConfig => ({ mode: 'local', listenPort: 0, targetPort });
  const remote = (targetPort: number): PortForwardConfig => ({
    mode: 'remote',
    listenHost: '127.0.0.1',
    listenPort: 0,
    targetPort,
  });
  const proxy = (proxyProtocol: 'socks5' | 'http') => (): PortForwardConfig => ({
    mode: 'dynamic',
    listenPort: 0,
    proxyProtocol,
  });
  const noLogin = { username: '', password: '' };

  test.each<[string, string, (targetPort: number) => PortForwardConfig, typeof connectThroughSOCKS5 | null]>([
    ['local', 'sshd', local, null],
    ['local', 'dropbear', local, null],
    ['remote', 'sshd', remote, null],
    ['remote', 'dropbear', remote, null],
    ['SOCKS5', 'sshd', proxy('socks5'), connectThroughSOCKS5],
    ['HTTP', 'sshd', proxy('http'), connectThroughHTTPProxy],
  ])('(%s, %s) carries 200 connections at once, each way to its end', async (_, server, config, choose) => {
    // Answers only when the caller has said all.
    const target = await serve(async (caller) => {
      const hash = createHash('sha256').update(await buffer(caller));
      caller.end(Buffer.concat([hash.digest(), filler]));
    });
    const forward = await start(config(target), server);
    await Promise.all(
      Array.from({ length: 200 }, async () => {
        const caller = call(forward.listenPort);
        await choose?.(caller, { host: 'localhost', port: target }, noLogin);
        const said = randomBytes(100_000);
        caller.end(said);
        const answer = await buffer(caller);
        expect(answer.subarray(0, 32)).toEqual(createHash('sha256').update(said).digest());
        expect(answer).toHaveLength(32 + filler.length);
      }),
    );
    await vi.waitFor(() => expect(reports.at(-1)).toMatchObject({ activeConnectionCount: 0 }), 10_000);
    expect(Math.max(...reports.map(({ activeConnectionCount }) => activeConnectionCount))).toBeGreaterThan(1);
    await engine.stopPortForward(forward.forwardId);
  });
  const filler = Buffer.alloc(100_000, 'x');

  test('says why its connections reach nothing, until one does', async () => {
    const target = await serve((caller) => caller.end('here'));
    const service = services.at(-1) as Server;
    service.close();
    const { listenPort, forwardId } = await start(local(target));
    const hears = (error: string | undefined) =>
      vi.waitFor(() => expect(reports.at(-1)?.error).toBe(error), 10_000);
    await buffer(call(listenPort));
    await hears('refused');
    await once(service.listen(target, '127.0.0.1'), 'listening');
    expect(String(await buffer(call(listenPort)))).toBe('here');
    await hears(undefined);

    const strict = await lab.start('sshd.b', { env: { LAB_SSHD: 'AllowTcpForwarding no' } });
    ids.strict = await open(strict, { notificationPurpose: 'port-forward' });
    const forward = await start(proxy('socks5')(), 'strict');
    const refusal = connectThroughSOCKS5(
      call(forward.listenPort),
      { host: 'localhost', port: target },
      noLogin,
    );
    await expect(refusal).rejects.toThrow();
    await hears('prohibited');
    await Promise.all([forwardId, forward.forwardId].map(engine.stopPortForward));
  });

  test('(HTTP) passes plain requests on, without what concerns the proxy', async () => {
    const seen: IncomingMessage['headers'][] = [];
    const answered = Promise.withResolvers<void>();
    const target = await listen(
      createWebServer(async (asked, answer) => {
        seen.push(asked.headers);
        answer.writeHead(201, { 'x-path': asked.url }).flushHeaders();
        await answered.promise;
        answer.end((await text(asked)).toUpperCase());
      }),
    );
    const { listenPort, forwardId } = await start(proxy('http')());
    const ask = async (path: string) => {
      const asking = request({
        port: listenPort,
        method: 'POST',
        path,
        headers: { 'proxy-authorization': 'x' },
      });
      asking.end('hello');
      const [answer] = (await once(asking, 'response')) as [IncomingMessage];
      answered.resolve();
      return [answer.statusCode, answer.headers['x-path'], await text(answer)];
    };
    expect(await ask(`http://localhost:${target}/a?b=%20`)).toEqual([201, '/a?b=%20', 'HELLO']);
    expect(seen[0]).toMatchObject({ host: `localhost:${target}` });
    expect(seen[0]).not.toHaveProperty('proxy-authorization');
    expect(await ask('/')).toEqual([400, undefined, '']);
    expect(await ask('http://localhost:1/')).toEqual([502, undefined, '']);
    await engine.stopPortForward(forwardId);
  });

  test.each([
    ['local', local],
    ['remote', remote],
  ])('(%s) makes a sender wait for a slow reader, and nobody else', async (_, config) => {
    let sent = 0;
    const flood = (socket: Socket) => {
      socket.write(filler, (error) => {
        if (error) return;
        sent += filler.length;
        flood(socket);
      });
    };
    const deaf = await serve((caller) => caller.pause());
    const loud = await serve(flood);
    const quick = await serve((caller) => caller.pipe(caller));
    for (const [port, speaks] of [
      [deaf, true],
      [loud, false],
    ] as const) {
      const { listenPort, forwardId } = await start(config(port));
      const slow = call(listenPort).on('error', () => {});
      sent = 0;
      if (speaks) flood(slow);
      await vi.waitFor(async () => {
        const before = sent;
        // It may be long to begin.
        expect(before).toBeGreaterThan(filler.length);
        await new Promise((resolve) => setTimeout(resolve, 300));
        expect(sent).toBe(before);
      }, 10_000);
      // The buffers of two connections and a channel, which are large on some machines.
      expect(sent).toBeLessThan(100_000_000);

      const other = await start(config(quick));
      const echo = call(other.listenPort);
      echo.write('still there');
      expect(String((await once(echo, 'data'))[0])).toBe('still there');
      echo.destroy();
      slow.destroy();
      await Promise.all([forwardId, other.forwardId].map(engine.stopPortForward));
    }
  });

  test('(HTTP) answers for web servers that break the rules, and goes on', async () => {
    let said = '';
    const target = await serve((caller) => caller.once('data', () => caller.end(said, 'latin1')));
    const { listenPort, forwardId } = await start(proxy('http')());
    const ask = async () => {
      const caller = call(listenPort);
      caller.write(`GET http://localhost:${target}/ HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n`);
      return (await text(caller)).split('\r\n')[0];
    };
    const empty = 'content-length: 0\r\n\r\n';
    for (said of [
      `HTTP/1.1 099 x\r\n${empty}`,
      `HTTP/1.1 200 O\x01K\r\n${empty}`,
      'HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: x\r\n\r\n',
      'HTTP/1.1 103 Early Hints\r\n\r\n'.repeat(1000),
    ])
      expect(await ask()).toBe('HTTP/1.1 502 Bad Gateway');
    said = `HTTP/1.1 200 OK\r\ntrailer: x\r\n${empty}`;
    expect(await ask()).toBe('HTTP/1.1 200 OK');
    await engine.stopPortForward(forwardId);
  });

  test('tells where it listens, and fails where it can not', async () => {
    const taken = await serve(() => {});
    const forward = await start({ mode: 'local', listenHost: 'localhost', listenPort: 0, targetPort: taken });
    expect(forward).toEqual({
      forwardId: expect.any(String),
      sessionId: ids.sshd,
      mode: 'local',
      listenAddress: `localhost:${forward.listenPort}`,
      listenHost: 'localhost',
      listenPort: expect.any(Number),
      targetHost: '',
      targetPort: taken,
      status: 'running',
      activeConnectionCount: 0,
    });
    expect(await start(remote(taken))).toMatchObject({ targetHost: '127.0.0.1', listenHost: '127.0.0.1' });
    await expect(start({ ...local(1), listenPort: taken })).rejects.toThrow('address already in use');
    await expect(start({ ...remote(1), listenPort: taken })).rejects.toThrow('port in use there');
    await expect(start({ ...remote(1), listenPort: 80 })).rejects.toThrow('port refused there');
    expect(await list()).toHaveLength(2);
    expect(reports).toEqual([]);

    // Nothing behind it: the caller hears that at once.
    const empty = await start(local(1));
    expect(await buffer(call(empty.listenPort))).toHaveLength(0);
    const socks = await start(proxy('socks5')());
    const caller = call(socks.listenPort);
    await expect(connectThroughSOCKS5(caller, { host: '127.0.0.1', port: 1 }, noLogin)).rejects.toThrow(
      'REFUSED',
    );

    for (const { forwardId } of await list()) await engine.stopPortForward(forwardId);
    expect(await list()).toEqual([]);
    expect(reports.filter(({ status }) => status === 'stopped')).toHaveLength(4);
    await engine.stopPortForward(forward.forwardId);
  });

  test('ends with its session: ports, connections, and then the session', async () => {
    const id = await open(await lab.start('sshd'), { notificationPurpose: 'port-forward' });
    ids.ending = id;
    const target = await serve((caller) => caller.write('hello'));
    const forwards = [await start(local(target), 'ending'), await start(remote(target), 'ending')];
    const callers = forwards.map(({ listenPort }) => call(listenPort));
    for (const caller of callers) await once(caller, 'data');

    const late = expect(start(local(target), 'ending')).rejects.toThrow(/connection closed|not connected/);
    let closedAfter = -1;
    engine.listen('onClose', () => {
      closedAfter = reports.filter(({ status }) => status === 'stopped').length;
    });
    await engine.disconnect(id);
    await late;
    expect(closedAfter).toBe(2);
    expect(reports.at(-1)).toMatchObject({ sessionId: id, activeConnectionCount: 0, targetPort: target });
    for (const caller of callers) await buffer(caller);
    for (const { listenPort } of forwards) {
      await vi.waitFor(async () => {
        const [error] = await once(
          call(listenPort).on('connect', () => {}),
          'error',
        );
        expect(error).toMatchObject({ code: 'ECONNREFUSED' });
      }, 10_000);
    }
    expect(closings(id)).toHaveLength(1);
  });

  test('leaves room for a keystroke while a slow line is full of an upload', async () => {
    const port = Number(await lab.start('sshd'));
    const slow = await listen(createServer((caller) => slowDown(caller, call(port), 1_000_000)));
    ids.slow = await open(slow);
    await shows(ids.slow, /\$ $/);
    const { listenPort } = await start(local(await serve((caller) => caller.resume())), 'slow');
    const upload = call(listenPort);
    upload.on('error', () => {}).write(Buffer.alloc(20_000_000));
    await new Promise((resolve) => setTimeout(resolve, 2000));
    const typed = performance.now();
    await engine.write(ids.slow, 'echo $((40+2))\n');
    await shows(ids.slow, /^42/m);
    expect(performance.now() - typed).toBeLessThan(1500);
    upload.destroy();
    await engine.disconnect(ids.slow);
  });
});

/** Carries so many bytes a second to the server, with the system's usual large buffers before it. */
function slowDown(caller: Socket, server: Socket, rate: number): void {
  const end = () => {
    server.destroy();
    caller.destroy();
  };
  server.on('error', end).on('close', end).pipe(caller);
  caller.on('error', end).on('data', (bytes) => {
    caller.pause();
    server.write(bytes);
    setTimeout(() => caller.resume(), (bytes.length / rate) * 1000);
  });
}
