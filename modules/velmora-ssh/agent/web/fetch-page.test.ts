/*
 * Tests the `web_fetch` tool from its JSON arguments to its output, with a local HTTP server in
 * place of the internet. A made-up `Network` answers names from a table and leads each connection
 * to that server, noting the address that was asked for. So one test can check the text of pages,
 * and the other which addresses were refused and which were connected to.
 */
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { readUserWords } from '#modules/velmora-ssh/agent/approval/user-words.ts';
import { readToolInput } from '#modules/velmora-ssh/agent/tools/tool-input.ts';
import { createWebFetch } from '#modules/velmora-ssh/agent/tools/web-fetch.ts';
import type { Network } from './fetch-page.ts';
import { isPublicAddress } from './public-address.ts';

/**
 * Keyed by path and query together. The 20,000 nested elements of "/deep" check that such depth
 * still gives an answer.
 */
const pages: Record<string, [type: string, body: string]> = {
  '/': [
    'text/html',
    '<title>T</title><nav>Menu</nav><h1>Hello</h1><script>bad()</script><p>See <a href="/a">this</a>.',
  ],
  '/plain': ['text/plain; charset=iso-8859-1', 'plain'],
  '/deep': ['text/html', `${'<div>'.repeat(20_000)}deep`],
  '/binary': ['application/zip', 'PK\0\0'],
};

/** The whole internet on this machine. Each asked name gives its next address. */
async function startInternet(names: Record<string, string[]>) {
  const server = createServer((request, response) => {
    // "/?to=/plain" redirects to "/plain". The query makes it miss the table as well, but the
    // redirect is checked first.
    const to = URL.parse(request.url ?? '', 'http://a')?.searchParams.get('to');
    const [type, body] = pages[request.url ?? ''] ?? ['text/plain', 'Not here'];
    if (to) response.writeHead(302, { location: to });
    else response.writeHead(body === 'Not here' ? 404 : 200, { 'content-type': type });
    response.end(body);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  // `close` takes no new connections but waits for open ones, which the second call ends.
  onTestFinished(() => void server.close().closeAllConnections());
  const connected: string[] = [];
  const network: Network = {
    // Each lookup uses up one address, so a name can change its answer between two requests. An
    // unknown name, or one used up, gives an empty list.
    resolve: async (name) => (names[name] ?? []).splice(0, 1),
    connect(address) {
      // Notes the address wanted, though the connection goes to this machine. This is what shows
      // later where a fetch would have gone.
      connected.push(address);
      return connect((server.address() as AddressInfo).port, '127.0.0.1');
    },
  };
  const never = new AbortController().signal;
  const read = async (url: string) => {
    // Fetching a page has no business with hosts, so asking for one fails the test.
    const hosts = { find: () => expect.fail(), close() {}, isWanted: () => true };
    // Under "balanced" the tool leaves out `told`, so `weigh` must not be called either.
    const context = {
      hosts,
      signal: never,
      over: never,
      executionId: '',
      policy: 'balanced' as const,
      words: readUserWords([]),
      hearsay: { weigh: () => expect.fail() },
      findRun: () => undefined,
    };
    // A bad address may throw while preparing or while running. Inside this async function both
    // become a rejection, which the tests can expect in one way.
    const step = await createWebFetch(network).prepare(readToolInput(JSON.stringify({ url })), context);
    return (await step.run(never)).output;
  };
  return { read, connected };
}

test('reads pages as text, whatever they hold', async () => {
  // Nine answers are enough for the seven requests below, the redirect being two of them.
  const { read } = await startInternet({ 'a.example': Array(9).fill('93.184.216.34') });
  const page = await read('http://a.example/');
  expect(page).toContain('HTTP 200');
  expect(page).toContain('Hello');
  expect(page).toContain('this [/a]');
  expect(page).not.toMatch(/bad|Menu/);
  expect(await read('http://a.example/plain')).toContain('plain');
  expect(await read('http://a.example/gone')).toContain('HTTP 404');
  // The output names the address where the redirect ended, not the one asked for.
  expect(await read('http://a.example/?to=/plain')).toContain('http://a.example/plain\nHTTP 200');
  await expect(read('http://a.example/binary')).rejects.toThrow('no text');
  await expect(read('http://a.example/deep')).resolves.toContain('HTTP 200');
});

test('never reaches into the inner network', async () => {
  // "turns.example" is public when first asked and local the second time, so its redirect to
  // itself must be checked anew.
  const { read, connected } = await startInternet({
    'inner.example': ['192.168.1.1'],
    'a.example': Array(9).fill('93.184.216.34'),
    'turns.example': ['93.184.216.34', '127.0.0.1'],
  });
  const refused = [
    ...[
      'http://127.0.0.1/',
      'http://2130706433/',
      'http://0x7f.1/',
      'http://[::1]/',
      'http://[::ffff:10.0.0.1]/',
    ],
    ...[
      'http://169.254.169.254/latest',
      'http://inner.example/',
      'file:///etc/passwd',
      'http://a:b@a.example/',
    ],
    'http://a.example/?to=http://127.0.0.1/',
    'http://a.example/?to=http://inner.example/',
    'http://turns.example/?to=/',
    'http://a.example/?to=file:///etc/passwd',
  ];
  // The address goes along as the message, so a failure names its case.
  for (const url of refused)
    await expect(read(url), url).rejects.toThrow(/open internet|Only pages|no server/);
  // An error alone could also come after connecting. This proves that the refused addresses were
  // not even tried.
  expect(new Set(connected)).toEqual(new Set(['93.184.216.34']));
  const inner = [
    '10.1.2.3',
    '172.31.0.1',
    '100.64.0.1',
    '0.0.0.0',
    '255.255.255.255',
    'fe80::1',
    'fc00::1',
    '::',
  ];
  expect([...inner, '2002:7f00:1::', '64:ff9b::7f00:1'].filter(isPublicAddress)).toEqual([]);
  // Without this, a check that refuses every address would pass too.
  expect(['1.1.1.1', '2606:4700::1111'].every(isPublicAddress)).toBe(true);
});
