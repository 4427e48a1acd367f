import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { BastionAccess } from '#contract/ssh/bastion.ts';
import { type Lab, labWorksHere, openLab } from '#lab/lab.ts';
import { type LabInstance, makeCertificates, startLabInstance } from '#lab/lab-instance.ts';
import { createBastionCalls } from './bastion-calls.ts';

const certificates = mkdtempSync(join(tmpdir(), 'instance.'));
const usualAuthorities = getCACertificates();
const { zorvaneRequest } = createBastionCalls();
const impatient = createBastionCalls({ timeLimitSec: 1 });
const ask = (access: BastionAccess, path = '/api/portal/snippets') => zorvaneRequest(access, 'GET', path, '');
const file = (name: string) => readFileSync(join(certificates, name));

let open: LabInstance;
let guarded: LabInstance;
let plain: LabInstance;
/** Where redirects lead. */
let stranger: LabInstance;

beforeAll(async () => {
  await makeCertificates(certificates);
  setDefaultCACertificates([...usualAuthorities, file('ca.crt').toString()]);
  stranger = await startLabInstance();
  open = await startLabInstance({ certificates, answer: misbehave });
  guarded = await startLabInstance({ certificates, wantsCertificate: true });
  plain = await startLabInstance();
});
afterAll(() => {
  for (const instance of [open, guarded, plain, stranger]) instance.close();
  setDefaultCACertificates(usualAuthorities);
  rmSync(certificates, { recursive: true });
});

function misbehave({ url = '' }: IncomingMessage, response: ServerResponse) {
  const path = url.replace(/.*\//, '');
  if (/^\d+$/.test(path)) response.writeHead(Number(path)).end('SECRET of the instance');
  else if (path === 'elsewhere') response.writeHead(307, { location: stranger.access.baseUrl }).end();
  else if (path === 'endless') for (let part = 0; part < 40; part++) response.write('x'.repeat(1_000_000));
  else if (path === 'broken') response.write('half', () => setTimeout(() => response.destroy(), 50));
  else if (path !== 'silent') response.end('{"ok":true}');
}

test('a request carries its body and all that opens the doors', async () => {
  const access = { ...open.access, basicAuthEnabled: true, basicAuthUsername: 'jürgen' };
  const body = '{"name":"é"}';
  expect(await zorvaneRequest(access, 'POST', '/api/account/ssh-keys?a=b', body)).toBe('{"ok":true}');
  expect(open.requests.at(-1)).toMatchObject({
    method: 'POST',
    path: '/bastion/api/account/ssh-keys?a=b',
    body,
    headers: {
      authorization: `Basic ${Buffer.from('jürgen:SECRET-basic').toString('base64')}`,
      'x-zorvane-token': 'SECRET-token',
      'x-door': 'SECRET-header',
      'content-type': 'application/json',
    },
  });
  await ask(open.access);
  expect(open.requests.at(-1)?.headers.authorization).toBe('Bearer SECRET-token');
});

test('a client certificate opens an instance that wants one', async () => {
  const mtlsP12Data = file('client.p12').toString('base64');
  expect(await ask({ ...guarded.access, mtlsEnabled: true, mtlsP12Data })).toBe('{"ok":true}');
});

test('an unknown certificate is accepted only where the user has said so', async () => {
  setDefaultCACertificates(usualAuthorities);
  try {
    await expect(ask(open.access)).rejects.toThrow(/certificate/);
    expect(await ask({ ...open.access, insecureSkipVerify: true })).toBe('{"ok":true}');
  } finally {
    setDefaultCACertificates([...usualAuthorities, file('ca.crt').toString()]);
  }
});

describe.skipIf(!labWorksHere)('through the proxies of the lab', () => {
  let lab: Lab;
  const ports: Record<string, number> = {};
  beforeAll(async () => {
    lab = await openLab();
    for (const name of ['http-proxy', 'socks']) ports[name] = Number(await lab.start(name));
  });
  afterAll(() => lab?.close());

  test.each([
    ['http', 'http-proxy'],
    ['socks5', 'socks'],
  ] as const)('%s', async (upstreamProxyType, name) => {
    const proxy = { upstreamProxyEnabled: true, upstreamProxyType, upstreamProxyPort: ports[name] as number };
    const login = { ...proxy, upstreamProxyPassword: 'pw-1' };
    expect(await ask({ ...open.access, ...login })).toBe('{"ok":true}');
    expect(await ask({ ...plain.access, ...login })).toBe('{"ok":true}');
    await expect(ask({ ...open.access, ...proxy })).rejects.toMatchObject({ code: 'proxy_login_refused' });
  });
});

const failures: [string, () => Promise<string>, object][] = [
  ['a refusal', () => ask(open.access, '/403'), { status: 403 }],
  ['a fault of the instance', () => ask(open.access, '/502'), { status: 502 }],
  ['a wrong token', () => ask({ ...open.access, token: 'SECRET' }), { status: 401 }],
  ['a redirect', () => ask(open.access, '/elsewhere'), { status: 307 }],
  ['silence', () => impatient.zorvaneRequest(open.access, 'GET', '/silent', ''), { code: 'ETIMEDOUT' }],
  ['half an answer', () => ask(open.access, '/broken'), { code: 'ECONNRESET' }],
  ['an answer without end', () => ask(open.access, '/endless'), { code: 'answer_too_long' }],
  ['a missing client certificate', () => ask(guarded.access), { message: /certificate|ECONNRESET|EPIPE/ }],
  [
    'an unreadable one',
    () => ask({ ...guarded.access, mtlsEnabled: true }),
    { code: 'certificate_unreadable' },
  ],
  [
    'one with another password',
    () => ask({ ...guarded.access, ...certificate('client.p12'), mtlsP12Password: 'SECRET' }),
    { code: 'certificate_password_wrong' },
  ],
  [
    'one that Node no longer reads',
    () => ask({ ...guarded.access, ...certificate('outdated.p12') }),
    { code: 'certificate_outdated' },
  ],
  [
    'a proxy that is not there',
    () => ask({ ...open.access, upstreamProxyEnabled: true }),
    { code: 'hop_refused' },
  ],
  ['a path that would change the host', () => ask(open.access, '@127.0.0.1/'), { message: /begin with/ }],
  [
    'a login in the address',
    () => ask({ ...open.access, baseUrl: 'https://someone:SECRET@127.0.0.1/' }),
    { code: 'address_with_login' },
  ],
  ...['SECRET\r\nX-Other: 1', 'SECRET\n', 'SECRET\0', 'SECRET密'].map((value): (typeof failures)[number] => [
    `a header with ${JSON.stringify(value)}`,
    () => ask({ ...open.access, customHeaders: [{ name: 'X-Door', value }] }),
    { code: 'header_invalid' },
  ]),
  ['a token with a line', () => ask({ ...open.access, token: 'SECRET\r\nX: 1' }), { code: 'header_invalid' }],
  [
    'a name with a line',
    () => ask({ ...open.access, customHeaders: [{ name: 'SECRET\r\nX', value: '' }] }),
    { code: 'header_invalid' },
  ],
  [
    'a header that ends the request early',
    () => ask({ ...open.access, customHeaders: [{ name: 'Content-Length', value: '0' }] }),
    { code: 'header_reserved' },
  ],
];

function certificate(name: string) {
  return { mtlsEnabled: true, mtlsP12Data: file(name).toString('base64') };
}

test.each(failures)(
  '%s is reported without a secret',
  async (_, request, { message = /./, ...fields }: { message?: RegExp }) => {
    const error = await request().then(
      (answer) => expect.unreachable(answer.slice(0, 100)),
      (reason: Error) => reason,
    );
    expect(error).toMatchObject({ ...fields, message: expect.stringMatching(message) });
    expect(`${error.stack} ${JSON.stringify(error)}`).not.toMatch(/SECRET|U0VDUkVU/);
    expect(error.message).not.toMatch(/abort|cancel/i);
    expect(stranger.requests).toEqual([]);
  },
);
