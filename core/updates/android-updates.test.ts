import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setDefaultCACertificates } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { startUpdateService, type UpdateService } from '#lab/update-service.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform, platform } from '#platform/platform.ts';
import {
  AndroidUpdateCancelledError,
  installPreparedAndroidUpdate,
  prepareAndroidUpdate,
} from './android-updater.ts';
import { type AndroidRelease, checkAndroidUpdate } from './check-for-update.ts';

let folder: string;
let core: OpenHostCore;
let service: UpdateService;
let published: string;

beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = mkdtempSync(join(tmpdir(), 'velmora-updates-'));
  service = await startUpdateService(folder);
  setDefaultCACertificates([readFileSync(service.certificate, 'utf8')]);
  published = JSON.stringify(service.manifest);
  const installer = join(folder, 'installer');
  writeFileSync(
    installer,
    `#!/bin/sh\necho "$@" >> ${folder}/calls\n[ "$1" != can-install ] || [ -e ${folder}/allowed ]\n`,
    { mode: 0o700 },
  );
  core = await createHostCore({
    dataFolder: join(folder, 'data'),
    build: { androidUpdateBaseUrl: `${service.androidUpdateBaseUrl}?from=app#top` },
    installedPackage: { packageName: 'lab.velmora.app', versionCode: 239, installer },
  });
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));
});
afterAll(async () => {
  await core.close();
  service.close();
  rmSync(folder, { recursive: true });
});
beforeEach(() => {
  service.manifest = JSON.parse(published);
});

const publish = (change: object) => Object.assign(service.manifest, change);
const downloads = () => fileURLToPath(`${platform().files.cacheDirectory}/velmora-updates`);
const packages = () => readdirSync(downloads());
const findRelease = async () => (await checkAndroidUpdate('stable')) as AndroidRelease;

test('a manifest is believed only as far as it is sound, ours and newer', async () => {
  expect(await checkAndroidUpdate('stable')).toMatchObject({ name: 'Velmora 2.4.0', mandatory: false });
  const apk = service.manifest.apk;
  const refused: [change: object, key: string][] = [
    [{ schemaVersion: '1' }, 'manifestInvalid'],
    [{ packageName: '', channel: 'nightly' }, 'packageMissing'],
    [{ versionCode: 2 ** 53 }, 'versionCodeInvalid'],
    [{ mandatoryBelowVersionCode: undefined }, 'mandatoryInvalid'],
    [{ apk: { ...apk, sha256: 'a'.repeat(63) } }, 'apkHashInvalid'],
    [{ apk: { ...apk, abis: [''] } }, 'apkAbisInvalid'],
    [{ packageName: 'another.app' }, 'packageMismatch'],
    [{ channel: 'beta' }, 'stableBeta'],
  ];
  for (const [change, key] of refused) {
    service.manifest = JSON.parse(published);
    publish(change);
    await expect.soft(checkAndroidUpdate('stable')).rejects.toThrow(`errors:update.${key}`);
  }
  service.manifest = JSON.parse(published);
  publish({ channel: 'beta', mandatoryBelowVersionCode: 240 });
  expect(await checkAndroidUpdate('beta')).toMatchObject({ channel: 'beta', mandatory: true });
  publish({ versionCode: 239, versionName: '9.9' });
  expect(await checkAndroidUpdate('beta')).toBeNull();
});

test('a download that broke off goes on, and the package reaches the installer once that is allowed', async () => {
  const release = await findRelease();
  rmSync(downloads(), { recursive: true, force: true });
  service.breakAfter = 200;
  await expect(prepareAndroidUpdate(release)).rejects.toThrow();
  expect(packages()).toEqual(['Velmora-2.4.0-240.apk']);

  service.requests = [];
  const prepared = await prepareAndroidUpdate(release);
  expect(service.requests).toEqual(['/app/velmora-240.apk bytes=200-']);
  expect(await installPreparedAndroidUpdate(prepared)).toBe('permission-required');
  writeFileSync(join(folder, 'allowed'), '');
  expect(await installPreparedAndroidUpdate(prepared)).toBe('installer-opened');
  const calls = readFileSync(join(folder, 'calls'), 'utf8').trim().split('\n');
  expect(calls.slice(0, 3)).toEqual(['can-install', 'ask-permission', 'can-install']);
  expect(calls[3]).toMatch(/^install content:.*Velmora-2\.4\.0-240\.apk$/);
});

test('nothing but the announced package stays', async () => {
  const release = await findRelease();
  const changed = (change: object): AndroidRelease => ({ ...release, apk: { ...release.apk, ...change } });
  const sibling = release.apk.url.replace('/app/', '/application/');
  for (const url of [sibling, release.apk.url.replace('https', 'http')])
    await expect.soft(prepareAndroidUpdate(changed({ url }))).rejects.toThrow('errors:update.untrustedUrl');

  const wrong: [release: AndroidRelease, reason: string][] = [
    [changed({ size: release.apk.size + 1 }), 'errors:update.sizeMismatch'],
    [changed({ sha256: 'a'.repeat(64) }), 'digest'],
    [{ ...release, versionCode: 241 }, 'version 240 of lab.velmora.app'],
    [{ ...release, packageName: 'another.app' }, 'version 240 of lab.velmora.app'],
  ];
  for (const [announced, reason] of wrong) {
    await expect.soft(prepareAndroidUpdate(announced)).rejects.toThrow(reason);
    expect.soft(packages()).toEqual([]);
  }

  const giveUp = new AbortController();
  const cancelled = prepareAndroidUpdate(release, {
    signal: giveUp.signal,
    onPhase: (phase) => phase === 'verifying' && giveUp.abort(),
  });
  await expect(cancelled).rejects.toThrow(AndroidUpdateCancelledError);
  expect(packages()).toEqual([]);
});
