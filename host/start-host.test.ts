/*
 * Starts a real host on a temporary folder before each test and speaks to it as a browser would,
 * over HTTP and a WebSocket. `enter` follows an address and its redirect and reads key and mark
 * out of the page; `link` uses both to exchange proofs over the socket and says in words how far
 * it got; `comeBack` signs a question to renew a login. The tests vary headers, names and order
 * around these helpers. Some close the host and start it again on the same port and data folder,
 * to see what outlives it.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { comeBackText, fileKeyText, keyName, markName, proofText } from '#contract/login-proof.ts';
import { pageRequests } from '#core/page-requests.ts';
import { runAs } from '#lab/run-as.ts';
import { type StartedHost, startHost } from './start-host.ts';

// The app's logic belongs to the first host of a process, and this test starts many.
vi.mock('#sync/schedule/cloud-sync-schedule.ts', () => ({ startCloudSyncSchedule: () => () => {} }));

let folder: string;
let host: StartedHost;
const onNewAddress = vi.fn();

beforeEach(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await mkdtemp(join(tmpdir(), 'velmora-host-'));
  await mkdir(join(folder, 'dist/assets'), { recursive: true });
  await writeFile(join(folder, 'dist/index.html'), '<head>the app');
  await writeFile(join(folder, 'dist/editor.html'), '');
  await writeFile(join(folder, 'dist/assets/a-1.js'), 'x');
  // Port 0 lets the system choose a free one. Tests that start the host anew pass the port they
  // got, so that its origin stays the same.
  await start(0);
});

afterEach(async () => {
  await host.close();
  await rm(folder, { recursive: true });
  onNewAddress.mockReset();
});

/**
 * The data folder is the same for each call within a test, so a second start finds what the first
 * has stored, logins included.
 */
async function start(port: number): Promise<void> {
  const dataFolder = join(folder, 'data');
  host = await startHost({ dataFolder, port, pageFolder: join(folder, 'dist'), onNewAddress });
}

interface Answer {
  status: number;
  body: string;
  headers: Record<string, string | string[] | undefined>;
}

/** As Chromium, but for what `headers` say. `fetch` would not let us name a foreign host. */
async function ask(path: string, headers: Record<string, string | string[]> = {}): Promise<Answer> {
  // A path is resolved against the host's address, while a full URL stands as it is. An empty list
  // as a header's value sends no such header, which is how the tests for Firefox drop 'sec-ch-ua'.
  const sent = request(new URL(path, host.address), { headers: { 'sec-ch-ua': 'x', ...headers } });
  sent.end();
  // Node's `request` follows no redirect, so the tests see its location, cookies and clearing
  // themselves.
  const [answer] = await once(sent, 'response');
  let body = '';
  for await (const piece of answer) body += piece;
  return { status: answer.statusCode, body, headers: answer.headers };
}

/**
 * Gives '' when the page has no such tag, which is how the tests see that a login was withheld.
 */
const metaIn = (body: string, name: string): string =>
  new RegExp(`name="${name}" content="([^"]+)"`).exec(body)?.[1] ?? '';

/** What a browser holds after it has opened the address, and the cookie that it shows from then on. */
async function enter(address = host.address, headers: Record<string, string> = {}) {
  const first = await ask(address, headers);
  // The cut at the first ";" keeps name and value alone: "a=b; Path=/" gives "a=b". Without a
  // cookie nobody was let in, and the first answer itself is searched for a login.
  const cookie = String(first.headers['set-cookie'] ?? '').split(';', 1)[0] ?? '';
  const place = cookie ? String(first.headers.location) : address;
  const { body } = cookie ? await ask(place, { cookie }) : first;
  const [run = '', browser = '', secret = '', build = ''] = metaIn(body, markName).split('.');
  const mark = { run, browser, secret, build };
  // Hex of nothing gives an empty buffer, so a key of length 0 means that none was handed out. A
  // real one has 32 bytes.
  return { key: Buffer.from(metaIn(body, keyName), 'hex'), mark, cookie, place };
}

/** A browser that was let in before the host has started anew. */
async function comeBack({ key, mark }: Pick<Entered, 'key' | 'mark'>, headers: Record<string, string> = {}) {
  // Asked without a cookie, the page carries a question. The signature over it shows who holds the
  // key without sending the key, and a good one leads on as a fresh address does, with a cookie
  // and a redirect.
  const { body } = await ask('/');
  const question = /come-back\/([^?]+)/.exec(body)?.[1] ?? '';
  const signature = sign(key, comeBackText(question)).digest('hex');
  const proof = new URLSearchParams({ browser: mark.browser, signature });
  return enter(new URL(`/come-back/${question}?${proof}`, host.address).href, headers);
}

type Entered = Awaited<ReturnType<typeof enter>>;

const sign = (key: Buffer, text: string) => createHmac('sha256', key).update(text);

/** How far a page gets: "refused" by address, "outdated", "strange" host, "turned away" or "in". */
async function link(
  { key, mark }: Pick<Entered, 'key' | 'mark'>,
  headers: Record<string, string> = {},
): Promise<string> {
  const { origin } = new URL(host.address);
  const { run, browser, build } = mark;
  // The secret is not part of the address. It counts through the signed text alone, so a mark with
  // an empty secret gives a signature that doesn't fit.
  const address = new URL(`/link?${new URLSearchParams({ run, browser, build, nonce: 'n' })}`, host.address);
  const socket = new WebSocket(String(address).replace('http', 'ws'), { headers: { origin, ...headers } });
  const closed = once(socket, 'close').then(([code]) => (code === 4002 ? 'outdated' : 'turned away'));
  // Both listeners stand before anything is awaited, or an early message or close would slip past.
  // `once` rejects when the socket reports an error, so a handshake that is turned down ends as
  // "refused" in either branch.
  const first = once(socket, 'message').catch(() => null);
  const answer = await Promise.race([first, closed.catch(() => 'refused')]);
  if (typeof answer === 'string') return answer;
  if (!answer) return 'refused';
  const { nonce, signature } = JSON.parse(String(answer[0]));
  // Kept until the end, so that the result speaks for both sides: "strange, turned away" means
  // that the host's proof didn't fit and that the host didn't accept ours.
  const isOurs = signature === sign(key, proofText('host', 'n', nonce, mark)).digest('hex');
  socket.send(JSON.stringify({ signature: sign(key, proofText('page', 'n', nonce, mark)).digest('hex') }));
  // Both in one go: the greeting must not get lost behind the proof.
  socket.send(JSON.stringify({ type: 'hello', page: 'p', resumes: false, received: 0 }));
  const outcome = await Promise.race([once(socket, 'message').then(() => 'in'), closed]);
  socket.terminate();
  return isOurs ? outcome : `strange, ${outcome}`;
}

test('the cookies that a page of another port has set keep nobody out', async () => {
  const page = await enter();
  // About 730 KB in one header, where Node by default accepts 16 KB. The page's own cookie comes
  // last, so a host that reads just the beginning would miss it.
  const others = Array.from({ length: 179 }, (_, index) => `c${index}=${'x'.repeat(4090)}`);
  const headers = { cookie: [...others, page.cookie].join('; ') };
  expect((await ask('/', headers)).body).toContain(markName);
  expect(await link(page, headers)).toBe('in');
});

test('only a page of ours in a browser that was let in reaches the link', async () => {
  const page = await enter();
  expect(await link(page)).toBe('in');
  expect(await link({ ...page, key: randomBytes(32) })).toBe('strange, turned away');
  // A script of another program that has had our port can use the key, but doesn't know what stands in our page.
  expect(await link({ ...page, mark: { ...page.mark, secret: '' } })).toBe('strange, turned away');
  // Besides plain foreign origins there are two whose host and origin agree with each other, so
  // comparing the two is not enough. The last name merely begins with the right address.
  const strangers: Record<string, string>[] = [
    { origin: 'http://evil.example' },
    { origin: 'http://127.0.0.1:1' },
    { origin: 'null' },
    { origin: `http://evil.example:${new URL(host.address).port}`, host: 'evil.example' },
    { origin: 'http://127.0.0.1.evil.example', host: '127.0.0.1.evil.example' },
  ];
  for (const headers of strangers) {
    expect(await link(page, headers), JSON.stringify(headers)).toBe('refused');
    for (const path of ['/', '/assets/a-1.js', '/file?uri=', '/login'])
      expect((await ask(path, headers)).status, `${path} ${JSON.stringify(headers)}`).toBe(403);
  }
  // Whoever takes our port and passes on what a page says gets nowhere: that login is good at its own address only.
  expect(await link(page, { host: '127.0.0.1:1', origin: 'http://127.0.0.1:1' })).toBe(
    'strange, turned away',
  );
});

test('only a browser that loads a page gets to see ours', async () => {
  const { mark, cookie } = await enter();
  const { pathname } = new URL(host.address);
  for (const dest of ['empty', 'script'])
    for (const path of ['/', pathname, '/active-terminal', '/come-back/']) {
      // The mode claims a page load while the destination says otherwise, so the destination must
      // decide, even with a valid cookie.
      const { body, status } = await ask(path, {
        cookie,
        'sec-fetch-dest': dest,
        'sec-fetch-mode': 'navigate',
      });
      expect({ status, knows: body.includes(mark.secret) }, `${dest} ${path}`).toEqual({
        status: 403,
        knows: false,
      });
    }
  // Errors, too, would be shown in our page's process.
  for (const dest of ['iframe', 'object'])
    for (const path of ['/', '/missing', '/frame/x'])
      expect(await ask(path, { cookie, 'sec-fetch-dest': dest })).toMatchObject({ status: 204, body: '' });
  // Nobody else may fill a frame of ours: what he writes there would keep all of them busy.
  const { port } = new URL(host.address);
  // The frame is asked for by number while its policy names localhost, so the content and the page
  // around it belong to two origins.
  const { headers } = await ask(`http://127.0.0.1:${port}/frame/x`, { 'sec-fetch-dest': 'iframe' });
  expect(headers['content-security-policy']).toMatch(`frame-ancestors http://localhost:${port}`);
  expect(await ask('/', { cookie, 'sec-fetch-dest': 'document' })).toMatchObject({
    body: expect.stringContaining(mark.secret),
    headers: { 'cache-control': 'no-store' },
  });
  // Loading the app takes the sessions from the page before, so another site may only ask for it.
  for (const site of ['cross-site', 'same-site']) {
    expect((await ask('/', { cookie, 'sec-fetch-site': site })).body).toContain('Open Velmora?');
    expect((await ask('/come-back/', { 'sec-fetch-site': site })).status).toBe(403);
  }
});

test('no page of ours goes to a browser that is still being cleared', async () => {
  // `ask` stands in for `enter` here, because the test needs the moment between the redirect and
  // the page it leads to.
  const { headers } = await ask(host.address);
  expect(headers['clear-site-data']).toContain('storage');
  const cookie = String(headers['set-cookie']).split(';', 1)[0] ?? '';
  // The cookie alone isn't enough yet. Until the place of the redirect has been loaded, neither
  // address shows the app, not even to the browser that holds the cookie.
  for (const path of ['/', host.address]) expect((await ask(path, { cookie })).body).not.toContain(markName);
  const place = String(headers.location);
  // A page of another port can take the cookie away before it is shown.
  expect((await ask(place)).body).toContain(markName);
  // Without the cookie the place works a single time. With it the place goes on working, as the
  // next step shows.
  expect((await ask(place)).body).not.toContain(markName);
  for (const path of [place, '/']) expect((await ask(path, { cookie })).body).toContain(markName);
});

test('a browser that is led elsewhere while it is let in gets its login with the next page, for a while', async () => {
  const { headers } = await ask(host.address);
  const cookie = String(headers['set-cookie']).split(';', 1)[0] ?? '';
  // This leaves the redirect's place unvisited, so the clearing is unfinished. The next load of
  // "/" therefore clears again and names a place anew, and the key comes with the page after that.
  expect((await ask('/login', { cookie })).headers.location).toBe('/');
  const again = await ask('/', { cookie });
  expect(again.headers['clear-site-data']).toContain('storage');
  await ask(String(again.headers.location), { cookie });
  expect(metaIn((await ask('/', { cookie })).body, keyName)).not.toBe('');

  // The host runs in this process and sees the same clock, here stopped ten minutes ahead (600,000
  // ms). The browser is still known then and gets its mark, but the key is no longer handed out.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 600_000);
  const later = await ask('/', { cookie });
  clock.mockRestore();
  expect(metaIn(later.body, markName)).not.toBe('');
  expect(metaIn(later.body, keyName)).toBe('');
});

test('in Firefox another opener policy lies ahead of the page, however it is opened', async () => {
  const { cookie } = await enter();
  const firefox = { cookie, 'sec-ch-ua': [] };
  for (const site of ['none', 'same-origin']) {
    const { body } = await ask('/', { ...firefox, 'sec-fetch-site': site });
    expect(body).not.toContain(markName);
    // The first page only holds the way on. Its target answers with one opener policy and
    // redirects to the app, which has another; such a change makes a browser put the page into a
    // new group, apart from whoever opened it.
    const { headers } = await ask(/\/enter\/[\w.]+/.exec(body)?.[0] ?? '', firefox);
    const page = await ask(String(headers.location), firefox);
    expect(page.body).toContain(markName);
    const policies = [headers, page.headers].map((each) => each['cross-origin-opener-policy']);
    expect(policies).toEqual(['same-origin', 'same-origin-allow-popups']);
    // It doesn't open by itself.
    expect((await ask(String(headers.location), firefox)).body).not.toContain(markName);
  }
});

test('other names of this machine lead to where the app lives, also through a tunnel, and keep nothing', async () => {
  const { pathname, port } = new URL(host.address);
  const led = async (name: string, headers: Record<string, string> = {}) => {
    // Port 8000 plays the near end of a tunnel. The host listens elsewhere, so the redirect has to
    // take the port from the Host header and not from its own socket.
    const answer = await ask(pathname, { host: `${name}:8000`, ...headers });
    expect(answer.headers['clear-site-data']).toContain('storage');
    return new URL(String(answer.headers.location));
  };
  expect((await led('127.0.0.1')).href).toBe(`http://localhost:8000${pathname}`);

  // Pages of other ports share a process and cookies with ours in Firefox, if they have the same name.
  const firefox = { 'user-agent': 'Mozilla/5.0 Gecko/20100101 Firefox/153.0' };
  const { hostname: hidden } = await led('localhost', firefox);
  expect(hidden).toMatch(/^\w{16}\.localhost$/);
  const foreign = `a=velmora-font-size=1; velmora-font-size=${'1'.repeat(4000)}`;
  // Just the first font size and the line height may travel on. The other two carry the name
  // inside a foreign value, or a value of 4000 digits.
  const cookie = `velmora-font-size=17; ${foreign}; velmora-line-height=1.4`;
  for (const [home, browser] of Object.entries({ [hidden]: firefox, localhost: {} })) {
    const moved = await led('127.0.0.1', { ...browser, cookie });
    expect(moved.href).toBe(`http://${home}:8000${pathname}?velmora-font-size=17&velmora-line-height=1.4`);
    // The new name already has a line height of 2, so of the two values in the query only the font
    // size is set. The redirect then drops the query.
    const { headers } = await ask(moved.pathname + moved.search, {
      ...browser,
      host: moved.host,
      cookie: 'velmora-line-height=2',
    });
    expect(headers).toMatchObject({
      location: pathname,
      'set-cookie': [expect.stringMatching(/^velmora-font-size=17;/)],
    });
  }

  // The hidden name must outlive a restart, or the browser would lose what it has stored under it.
  await host.close();
  await start(Number(port));
  expect((await led('localhost', firefox)).hostname).toBe(hidden);
  expect((await enter()).key).toHaveLength(32);
});

test('a sign-in begins where it ends, and nothing that others have left there gets to see the end', async () => {
  const url = 'https://service.test/?state=1';
  // Host and test share this list, as they run in one process. It would also outlive the test,
  // hence the emptying afterwards.
  pageRequests.set([{ id: 'asked', url, isOpened: true }]);
  onTestFinished(() => pageRequests.set([]));
  const { port } = new URL(host.address);
  const begin = (id: string, name = '127.0.0.1', dest = 'document') =>
    ask(`/sign-in/${id}`, { host: `${name}:${port}`, 'sec-fetch-dest': dest });
  const { headers } = await begin('asked');
  expect(headers).toMatchObject({ location: url, 'clear-site-data': '"storage"' });
  // The app's own name keeps the login, and a worker must not learn the way.
  const others = [begin('other'), begin('asked', 'localhost'), begin('asked', '127.0.0.1', 'empty')];
  for (const { headers } of await Promise.all(others)) {
    expect(headers.location).toBeUndefined();
    expect(headers['clear-site-data']).toBeUndefined();
  }
});

test('whoever has proved nothing can send little', async () => {
  const { origin, host: address } = new URL(host.address);
  const socket = new WebSocket(`ws://${address}/link?browser=b`, { headers: { origin } });
  await once(socket, 'message');
  // The host may cut the connection while the bytes are still on their way, and an 'error' event
  // without a listener would throw.
  socket.on('error', () => {});
  // One frame of a message that never ends.
  socket.send(randomBytes(1_000_000), { fin: false });
  // With `fin: false` the message has no end, so a host that waited for it whole would never
  // answer. The close must come from the size alone.
  const sent = performance.now();
  await once(socket, 'close');
  expect(performance.now() - sent).toBeLessThan(5000);
});

test.runIf(process.platform === 'linux')(
  'a browser that we start needs no code, once and while the system tells whose it is',
  async () => {
    // What a browser sends when the user or another program opens the address, and no page does.
    const opened = { 'sec-fetch-site': 'none' };
    expect((await enter(new URL('/', host.address).href, opened)).cookie).toBe('');
    const address = host.inviteBrowser();
    // These two tries are refused but don't use up the invitation: the same address still lets the
    // next one in, and only after that is it spent.
    for (const site of ['same-origin', 'cross-site'])
      expect((await enter(address, { 'sec-fetch-site': site })).cookie, site).toBe('');
    expect(await link(await enter(address, opened))).toBe('in');
    expect((await enter(address, opened)).cookie).toBe('');
  },
);

/** Only root can play another user. */
test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)(
  'another user can keep no connection open, nor this one out',
  async () => {
    const port = Number(new URL(host.address).port);
    const upgrade = 'GET /link HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n';
    // Once silent and once with an upgrade that proves nothing: the host has to close both.
    for (const said of ['', upgrade]) {
      // The script keeps its own half open after the host has ended, and goes on writing. It exits
      // with 7 when a write fails, so a host that closed just its half would leave it running and
      // the test waiting.
      const script = `const { connect } = require('node:net');
const socket = connect({ port: ${port}, host: '127.0.0.1', allowHalfOpen: true }, () => {
  socket.write(${JSON.stringify(said)});
});
// One that is closed for good refuses what comes.
socket.on('end', () => setInterval(() => socket.write('x'), 100)).on('error', () => process.exit(7)).resume();`;
      expect(await once(runAs(65_534, script), 'exit')).toEqual([7, null]);
    }

    // Whatever is closed is opened again, so the pressure of 1500 connections lasts. The first
    // answer is told 300 ms late, which gives the crowd time to gather before this user's five
    // requests.
    const many = `const { connect } = require('node:net');
const tell = (said) => setTimeout(() => console.log(String(said)), 300);
const open = () => connect(${port}, '127.0.0.1').on('error', () => {}).on('close', open).on('data', tell);
for (let count = 0; count < 1500; count++) open();`;
    const other = runAs(65_534, many, ['ignore', 'pipe', 'ignore']);
    // The script would reopen its connections without end, so it is stopped even if an expectation
    // fails.
    onTestFinished(() => void other.kill());
    expect(String(await once(other.stdout as Readable, 'data'))).toContain('403');
    for (let count = 0; count < 5; count++) expect((await ask('/')).status).toBe(200);
  },
);

test('a code works once, and a new address shows when somebody stands without one', async () => {
  await ask('/login');
  // A page that is merely fetched ahead must not spend the code: the same address still works for
  // `enter` below.
  await ask(host.address, { 'sec-purpose': 'prefetch;prerender' });
  expect(onNewAddress).not.toHaveBeenCalled();
  const page = await enter();
  expect(page.key).toHaveLength(32);
  expect((await enter()).cookie).toBe('');
  // A reload before the browser has stored its key.
  expect(metaIn((await ask(page.place, { cookie: page.cookie })).body, keyName)).toBe(
    page.key.toString('hex'),
  );
  // The code is spent by now, so this visit makes the host announce another address, which the
  // next step takes from the callback.
  await ask('/login');
  expect(onNewAddress).toHaveBeenCalledTimes(1);
  const other = await enter(onNewAddress.mock.lastCall?.[0]);
  expect(await link(other)).toBe('in');
  // Key and mark belong together: the key of one browser is worth nothing with the mark of
  // another.
  expect(await link({ key: page.key, mark: other.mark })).toBe('strange, turned away');

  const code = new URL(host.address).pathname.split('/')[2] ?? '';
  const [expiry = '', ...rest] = code.split('.');
  // The code begins with its expiry in base 36, and one is added to it: "zz" is 1295 and becomes
  // "100". The rest stays, so a code that somebody has prolonged must fail.
  const later = [(Number.parseInt(expiry, 36) + 1).toString(36), ...rest].join('.');
  for (const forged of [later, '..', 'x', ''])
    expect((await enter(new URL(`/enter/${forged}`, host.address).href)).key).toHaveLength(0);
});

test('a login and its open pages outlive the host, whose old codes and builds do not', async () => {
  const old = await enter();
  // The first code went to `old`, so this brings out a second one, left unused to see whether it
  // works after the restart.
  await ask('/login');
  const unused = onNewAddress.mock.lastCall?.[0];
  await host.close();
  await start(Number(new URL(host.address).port));
  expect(await link(old)).toBe('in');
  expect(await link({ ...old, mark: { ...old.mark, secret: '' } })).toBe('strange, turned away');
  // Key and secret still fit here. The answer differs from "turned away", so an old page can be
  // told from a wrong login.
  expect(await link({ ...old, mark: { ...old.mark, build: 'other' } })).toBe('outdated');
  expect((await enter(unused)).key).toHaveLength(0);
  // The cookie doesn't outlive the host. The same browser gets in again below, by signing with the
  // key it has kept.
  expect((await enter(new URL('/', host.address).href, { cookie: old.cookie })).mark.secret).toBe('');
  expect(await link(await comeBack(old))).toBe('in');
  expect((await comeBack({ ...old, key: randomBytes(32) })).cookie).toBe('');
});

test('a page finds what it still loads while an update replaces the files', async () => {
  const page = await enter();
  await rm(join(folder, 'dist/assets'), { recursive: true });
  await writeFile(join(folder, 'dist/index.html'), '<head>the next app');
  // The file is gone from the disk, so the host has to answer from what it took in before. The
  // changed index doesn't make the open page outdated either.
  expect(await ask('/assets/a-1.js')).toMatchObject({ status: 200, body: 'x' });
  expect(await link(page)).toBe('in');
});

test('what strangers have put into a file cannot run', async () => {
  const { key, mark } = await enter();
  // File addresses are signed with a key derived from the login's key and mark, not with the
  // login's key itself.
  const fileKey = sign(key, fileKeyText(mark)).digest();
  const directory = `file://${join(folder, 'data/private')}`;
  await writeFile(join(folder, 'data/private/a b.svg'), '<svg/>');
  await writeFile(join(folder, 'data/private/a.html'), '<script>');
  await writeFile(join(folder, 'data/secret'), 'x');
  // `signed` is the address that the signature covers. It differs from `uri` in one case below,
  // where the signature for the picture is used to ask for the page, which gives 403.
  const load = (uri: string, signed = uri, headers = {}) =>
    ask(
      `/file?${new URLSearchParams({ uri, browser: mark.browser, signature: sign(fileKey, signed).digest('hex') })}`,
      headers,
    );

  const picture = await load(`${directory}/a%20b.svg`);
  expect(picture).toMatchObject({ body: '<svg/>', headers: { 'content-type': 'image/svg+xml' } });
  // The ";" right after the word shows that the sandbox grants no exceptions, which would stand
  // between the two.
  expect(picture.headers['content-security-policy']).toContain('sandbox;');
  // A download whose line broke goes on where it was, unless the file has changed since.
  const rest = (version: unknown) =>
    load(`${directory}/a%20b.svg`, undefined, { range: 'bytes=4-', 'if-range': version });
  // The file has six bytes, "<svg/>". From offset 4 on that leaves "/>", bytes 4 to 5 of 6.
  expect(await rest(picture.headers.etag)).toMatchObject({
    status: 206,
    body: '/>',
    headers: { 'content-range': 'bytes 4-5/6' },
  });
  // With another version the range no longer counts, and the whole file comes. Joining parts of
  // two versions would spoil the download.
  expect(await rest('"older"')).toMatchObject({ status: 200, body: '<svg/>' });
  expect((await load(`${directory}/a.html`)).headers).toMatchObject({
    'content-type': 'application/octet-stream',
    'content-disposition': expect.stringContaining('attachment'),
  });
  expect((await load(`${directory}/a.html`, `${directory}/a%20b.svg`)).status).toBe(403);
  // These carry a fitting signature, so the 404 comes from the place itself. The first names a
  // file that does exist, one step outside the private folder.
  for (const uri of [
    `${directory}/../secret`,
    directory,
    '/etc/passwd',
    'content://velmora/downloads/..%2F..',
  ])
    expect((await load(uri)).status, uri).toBe(404);
});
