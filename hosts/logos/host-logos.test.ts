import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';
import { resolveHostLogoSource } from './host-logo-source.ts';
import {
  listSyncedHostLogoNames,
  readSyncedHostLogoBase64,
  saveSyncedHostLogo,
  subscribeAssetLogoChanges,
} from './synced-host-logos.ts';

let folder: string;
let host: OpenHostCore;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-logos-'));
  host = await createHostCore({ dataFolder: folder });
  installPlatform(createPlatform(connectDirectly(host), withoutPage()));
});

afterAll(async () => {
  await host.close();
  await rm(folder, { recursive: true });
});

const data = 'QUJD'.repeat(17);
const drawing = (content: string) => `data:image/svg+xml,<svg>${content}</svg>`;

test.each([
  [' builtin:Ubuntu.png ', { builtin: 'ubuntu' }],
  ['logos/UBUNTU.svg', { builtin: 'ubuntu' }],
  ['ubuntu.tar.gz', null],
  ['constructor', null],
  ['data:image/png;base64,QU JD\n', { uri: 'data:image/png;base64,QUJD' }],
  [`${data}\n`, { uri: `data:image/png;base64,${data}` }],
  ['QUJD', null],
  [drawing('<path/>'), { uri: drawing('<path/>') }],
  [`data:image/svg+xml;base64,${btoa('<svg><g id="a"/><use href="#a"/></svg>')}`, null],
  [drawing('<svg:use href="%23a"/>'), null],
  ['http://127.0.0.1/a.png', null],
  ['custom/missing.png', null],
  ['', null],
])('a host with the logo "%s" shows %o', (logo, source) => {
  expect(resolveHostLogoSource(logo)).toEqual(source);
});

test('a logo that sync brings shows at once, also when it replaces one', async () => {
  const shown: unknown[] = [];
  const unlisten = subscribeAssetLogoChanges(() => shown.push(resolveHostLogoSource('Custom/Our cat.PNG')));
  expect(await saveSyncedHostLogo('Our cat.PNG', 'data:image/png;base64,QU\nJD')).toBe(true);
  expect(await readSyncedHostLogoBase64('Our cat.PNG')).toBe('QUJD');
  expect(await saveSyncedHostLogo('Our cat.PNG', 'REVG')).toBe(true);
  unlisten();
  expect(listSyncedHostLogoNames()).toEqual(['Our cat.PNG']);
  const [before, after] = [shown[0], shown.at(-1)];
  expect(before).toHaveProperty('uri');
  expect(after).not.toEqual(before);
});

test.each([
  ['../secret.png', 'QUJD'],
  ['a\\b.png', 'QUJD'],
  ['page.html', 'QUJD'],
  ['none', 'QUJD'],
  ['a.png', ''],
  ['a.png', 'abcde'],
  ['a.svg', btoa('<svg><g id="a"/><use href="#a"/></svg>')],
])('nothing is written for the file "%s" with the data "%s"', async (name, base64) => {
  expect(await saveSyncedHostLogo(name, base64)).toBe(false);
});
