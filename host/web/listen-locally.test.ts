/*
 * Checks that a port counts as free only when no other program holds any part of it. The foreign
 * holders are real child processes under another user's id, so the tests that need one run only as
 * root on Linux; `other` keeps the process for the cleanup after each test. Each test has a port
 * held and then asks `listenedAt` for that same number: a higher result means the port was
 * refused, an equal one that it was free.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { runAs } from '#lab/run-as.ts';
import { listenHere } from '#modules/velmora-ssh/port-forwards/listen-here.ts';
import { listenLocally } from './listen-locally.ts';

const nobody = 65_534;
/** Only root can play another user. */
const canBeOthers = process.platform === 'linux' && process.getuid?.() === 0;
let other: ChildProcess | undefined;

afterEach(() => void other?.kill());

/** Another user's program at a port of the system's choice. Told to stop listening, it keeps its connections. */
async function startOther(address: string): Promise<number> {
  // `ipv6Only` keeps "::" from covering IPv4 as well, so the port is held in part only. The
  // messages come in a fixed order that the tests wait for: first the port number, then
  // "connected", then "closed".
  const script = `const server = require('node:net').createServer(() => process.send('connected'));
server.listen({ port: 0, host: '${address}', ipv6Only: true }, () => process.send(server.address().port));
process.on('message', () => { server.close(); process.send('closed'); });`;
  other = runAs(nobody, script, ['ignore', 'inherit', 'inherit', 'ipc']);
  return (await once(other, 'message'))[0];
}

/**
 * Closes its servers before it returns, so that a later call can get the same port.
 */
async function listenedAt(port: number): Promise<number> {
  const listening = await listenLocally(() => createServer(), port);
  for (const server of listening.servers) server.close();
  return listening.port;
}

test.skipIf(!canBeOthers).each(['::1', '::'])(
  'a port that another user holds in part, at %s, is taken',
  async (address) => {
    // Browsers ask there first for "localhost".
    const port = await startOther(address);
    expect(await listenedAt(port)).toBeGreaterThan(port);
    for (const host of ['127.0.0.1', '0.0.0.0'])
      await expect(listenHere(createServer(), host, port)).rejects.toThrow('in use');
  },
);

test.skipIf(!canBeOthers)('so is one where another user has kept the connections of a browser', async () => {
  const port = await startOther('127.0.0.1');
  const browser = connect(port, '127.0.0.1');
  // The connection has to be accepted before the server stops, or none would be left to hold the
  // port.
  await once(other as ChildProcess, 'message');
  other?.send('stop');
  await once(other as ChildProcess, 'message');
  expect(await listenedAt(port)).toBeGreaterThan(port);
  await expect(listenHere(createServer(), '127.0.0.1', port)).rejects.toThrow('in use');
  browser.destroy();
  await once(browser, 'close');
  // The other process gives up its end of the connection in its own time, so this asks until the
  // port is free.
  await expect.poll(() => listenedAt(port)).toBe(port);
});

/**
 * Binds a port of the system's choice and never listens. Without `$| = 1` the number would stay in
 * Perl's buffer while the script sleeps.
 */
const bindOnly = `use Socket;
socket my $socket, AF_INET, SOCK_STREAM, 0;
setsockopt $socket, SOL_SOCKET, SO_REUSEADDR, 1;
bind $socket, sockaddr_in(0, INADDR_LOOPBACK) or die $!;
$| = 1;
print +(sockaddr_in getsockname $socket)[0];
sleep;`;

test.skipIf(!canBeOthers)('so is one that another user has bound without listening', async () => {
  const bound = spawn('perl', ['-e', bindOnly], {
    uid: nobody,
    cwd: '/',
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The script sleeps without end, so the cleanup has to find it here.
  other = bound;
  const port = Number((await once(bound.stdout, 'data'))[0]);
  expect(await listenedAt(port)).toBeGreaterThan(port);
});

test('a port is taken again at once where connections were just closed, but never beside another host', async () => {
  // The server hangs up first, so what lingers of the connection stays at its port. The caller
  // needs `resume()`, since it closes only once it has read to the end.
  const greeting = () => createServer().on('connection', (caller) => caller.end());
  const first = await listenLocally(greeting, 0);
  const caller = connect(first.port, '127.0.0.1').resume();
  await once(caller, 'close');
  // Both belong to one user here, so binding may succeed where ports can be reused; the port must
  // be refused all the same.
  expect(await listenedAt(first.port)).toBeGreaterThan(first.port);
  for (const server of first.servers) server.close();
  expect(await listenedAt(first.port)).toBe(first.port);
});
