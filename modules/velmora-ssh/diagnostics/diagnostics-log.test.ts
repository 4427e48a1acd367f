import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createDiagnosticsLog } from './diagnostics-log.ts';
import { maskSecrets } from './mask-secrets.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-log-'));
});

afterEach(() => rmSync(folder, { recursive: true }));

test('the log keeps the newest entries in their order, up to its size', async () => {
  const log = createDiagnosticsLog(folder);
  expect(await log.readDiagnostics()).toBe('');
  const filler = 'x'.repeat(16_000);
  for (let number = 0; number < 100; number++) {
    void log.recordJSDiagnostic('js-error', `error ${number} ${filler}`);
  }
  const text = await createDiagnosticsLog(folder).readDiagnostics();
  const numbers = [...text.matchAll(/error (\d+)/g)].map(([, number]) => Number(number));
  expect(numbers).toEqual(Array.from(numbers, (_, index) => 100 - numbers.length + index));
  expect(text).toMatch(/Z js-error\nerror 99/);
  expect(text.length).toBeGreaterThan(500_000);
  expect(text.length).toBeLessThan(1_100_000);
  await log.clearDiagnostics();
  expect(await log.readDiagnostics()).toBe('');
});

test.each([
  ['connect to https://me:hunter2@git.test/a.git failed', 'connect to https://***@git.test/a.git failed'],
  ['Authorization: Bearer abc.def-1', 'Authorization: *** ***'],
  ['{"sshPassword": "a \\" b", "port": 22}', '{"sshPassword": ***, "port": 22}'],
  ['GET /x?access_token=abc&page=2', 'GET /x?access_token=***&page=2'],
  ['key -----BEGIN RSA PRIVATE KEY-----\nMII\n-----END RSA PRIVATE KEY----- refused', 'key *** refused'],
  ['key -----BEGIN OPENSSH PRIVATE KEY-----\nb3Bl', 'key ***'],
  ['got eyJhbGciOiJFUzI1NiJ9.eyJzdWIiOiIxIn0.c2ln', 'got ***'],
  ['private key passphrase is invalid', 'private key passphrase is invalid'],
  ['at readToken (core/token.ts:12:3)', 'at readToken (core/token.ts:12:3)'],
])('of "%s" the log shows "%s"', (text, shown) => expect(maskSecrets(text)).toBe(shown));
