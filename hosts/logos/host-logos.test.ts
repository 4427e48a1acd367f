import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';
import { sharedStates } from '#platform/shared-state.ts';
import { resolveHostLogoSource } from './host-logo-source.ts';
import { readSyncedHostLogoBase64, saveSyncedHostLogo } from './synced-host-logos.ts';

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
  ['http://127.0.0.1/a.png', null],
  ['custom/missing.png', null],
  ['', null],
])('a host with the logo "%s" shows %o', (logo, source) => {
  expect(resolveHostLogoSource(logo)).toEqual(source);
});

/** All that it loads is its own: it hears of the host's changes by the link alone. */
async function openPage() {
  vi.resetModules();
  const { installPlatform } = await import('#platform/platform.ts');
  installPlatform(createPlatform(connectDirectly(host), withoutPage()));
  const { followStatesOf } = await import('#platform/shared-state.ts');
  followStatesOf({ states: sharedStates });
  return { ...(await import('./host-logo-source.ts')), ...(await import('./synced-host-logos.ts')) };
}

test('a logo that sync brings shows at once, also when it replaces one', async () => {
  const page = await openPage();
  const shown: unknown[] = [];
  const unlisten = page.subscribeAssetLogoChanges(() =>
    shown.push(page.resolveHostLogoSource('Custom/Our cat.PNG')),
  );
  expect(await saveSyncedHostLogo('Our cat.PNG', 'data:image/png;base64,QU\nJD')).toBe(true);
  expect(await readSyncedHostLogoBase64('Our cat.PNG')).toBe('QUJD');
  expect(await saveSyncedHostLogo('Our cat.PNG', 'REVG')).toBe(true);
  unlisten();
  expect(page.listSyncedHostLogoNames()).toEqual(['Our cat.PNG']);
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
])('nothing is written for the file "%s" with the data "%s"', async (name, base64) => {
  expect(await saveSyncedHostLogo(name, base64)).toBe(false);
});
