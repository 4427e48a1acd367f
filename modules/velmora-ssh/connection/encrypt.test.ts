/*
 * Runs `encrypt` and `readInTurns` against servers on the loopback address, with certificates made
 * in a temporary folder. Two tests share a helper that connects through `encrypt` and records in
 * which order error and close arrive. The other two do without it: one asks a child process which
 * authorities it trusts, and one reads plain TCP through `readInTurns` while the longest turn is
 * measured.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer as createSecureServer, setDefaultCACertificates, type TLSSocket } from 'node:tls';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { watchTurns } from '#lab/fuzz/longest-turn.ts';
import { makeCertificates } from '#lab/lab-instance.ts';
import { encrypt, readInTurns } from './encrypt.ts';

const folder = mkdtempSync(join(tmpdir(), 'encrypt.'));
const file = (name: string) => readFileSync(join(folder, name));

beforeAll(async () => {
  await makeCertificates(folder);
  // Replaces the default list of this whole process, so the test of the system's authorities needs
  // a process of its own.
  setDefaultCACertificates([file('ca.crt').toString()]);
});
afterAll(() => rmSync(folder, { recursive: true }));

async function connectTo(server: Server) {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return connect((server.address() as AddressInfo).port, '127.0.0.1');
}

/** A connection to a server that does this with its side. */
async function secured(treat: (client: TLSSocket) => void) {
  // TLS 1.3 has no renegotiation, which the test of endless greetings needs.
  const options = { key: file('server.key'), cert: file('server.crt'), maxVersion: 'TLSv1.2' } as const;
  const server = createSecureServer(options, (client) => treat(client.on('error', () => {})));
  const stream = await connectTo(server);
  const socket = await encrypt('127.0.0.1', stream, AbortSignal.timeout(60_000));
  const events: string[] = [];
  for (const name of ['error', 'close']) socket.on(name, () => events.push(name));
  // As some who use it do.
  socket.on('error', (error) => socket.destroy(error));
  // Unread data would hold back the end, hence `resume`. The server's own close comes only after
  // its last connection has ended.
  const closed = new Promise((resolve) => socket.resume().on('close', resolve));
  return { stream, events, closed: closed.then(() => once(server.close(), 'close')) };
}

test('an authority that the system trusts is trusted here', () => {
  const script = `import { getCACertificates } from 'node:tls';
import { trustSystemAuthorities } from '#modules/velmora-ssh/connection/system-authorities.ts';
await trustSystemAuthorities();
console.log(getCACertificates('default').join());`;
  // By itself, and at its start, Node would read more.
  const env = { PATH: process.env.PATH, SSL_CERT_FILE: join(folder, 'ca.crt'), SSL_CERT_DIR: folder };
  const trusted = execFileSync(process.execPath, ['-e', script], {
    env,
    encoding: 'utf8',
  });
  expect(trusted.replace(/\s/g, '')).toContain(file('ca.crt').toString().replace(/\s/g, ''));
});

test('a torn connection tells it once, and before it closes', async () => {
  const { stream, events, closed } = await secured(() => {});
  // The error travels through `readInTurns` into `secured.destroy`; a second way to the user would
  // show as another entry.
  stream.destroy(new Error('read ECONNRESET'));
  await closed;
  expect(events).toEqual(['error', 'close']);
});

test('a server that greets again and again is left', async () => {
  const { events, closed } = await secured((client) => {
    // The first handshake counts too: with `mostGreetings` at 3, the third renewal is the fourth
    // greeting and ends the connection.
    const renew = () => client.renegotiate({}, (error) => error || renew());
    renew();
  });
  await closed;
  expect(events).toEqual(['error', 'close']);
});

test('others have their turn while slow work on what has arrived goes on', async () => {
  const server = createServer((client) => client.end(Buffer.alloc(1_000_000, 'a')));
  let size = 0;
  const longestTurn = watchTurns();
  const stream = readInTurns(await connectTo(server), () => {});
  await new Promise((resolve) => {
    stream.on('end', resolve).on('data', (bytes: Buffer) => {
      size += bytes.length;
      // Keeps the thread busy for 2 ms per piece. Pieces hold at most 8192 bytes, so there are at
      // least 123 of them.
      for (const end = performance.now() + 2; performance.now() < end; );
    });
  });
  const longest = longestTurn();
  server.close();
  expect(size).toBe(1_000_000);
  // All of it takes a quarter of a second.
  expect(longest).toBeLessThan(100);
});
