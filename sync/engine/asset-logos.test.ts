import { createHash } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type SyncDevice, startSyncDevice } from '#lab/sync-devices.ts';
import { type SyncPlaces, startSyncPlaces } from '#lab/sync-places.ts';
import { createVelmoraSSH } from '#modules/velmora-ssh/velmora-ssh.ts';
import { sha256 } from '#sync/remote/sha256.ts';
import type { SyncReconcileResult } from './reconcile.ts';

let root: string;
let places: SyncPlaces;
let devices: SyncDevice[] = [];
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'asset-logos.'));
  places = await startSyncPlaces(null);
  devices = await Promise.all(['phone', 'laptop'].map((name) => startSyncDevice(join(root, name))));
});
afterAll(async () => {
  await Promise.all(devices.map((device) => device.kill()));
  await places.close();
  await rm(root, { recursive: true });
});

test('pictures come with the library, also under a new password, and none that is missing holds it up', async () => {
  const [phone, laptop] = devices as [SyncDevice, SyncDevice];
  const told = vi.spyOn(console, 'error').mockReturnValue();
  const config = await places.open('github', 'logos');
  const picture = Buffer.from('a picture of a cat').toString('base64');
  const digest = createHash('sha256').update(Buffer.from(picture, 'base64')).digest('hex');

  // Only other clients add pictures.
  const engine = createVelmoraSSH({ folder: root });
  const logos = ['cat.png', 'gone.png'].map((name) => ({ name, objectKey: `old/${name}`, sha256: digest }));
  const lists = {
    hosts: [],
    credentials: [],
    hostGroups: [],
    snippets: [],
    snippetGroups: [],
    portForwards: [],
  };
  const data = await engine.encryptSyncData(
    'one',
    JSON.stringify({ version: '1', exportedAt: 1, ...lists, assetLogos: logos }),
  );
  await engine.writeSyncProviderObject(
    config,
    'old/cat.png',
    btoa(await engine.encryptSyncAsset('one', picture)),
  );
  const facts = { version: 1, device: 'other', deviceId: 'other', updatedAt: 1 };
  const envelope = { ...facts, envelopeSha256: await sha256(data), data };
  await engine.uploadSyncRemote(config, envelope, null);

  const call = (device: SyncDevice, file: string, name: string, ...args: unknown[]) =>
    device.call<SyncReconcileResult>(`#sync/engine/${file}.ts`, name, ...args);
  const joinWith = (device: SyncDevice, passphrase: string) =>
    call(device, 'save-configuration', 'saveSyncConfiguration', {
      config: { ...config, ownerAccountId: 'local' },
      passphrase,
      remember: true,
    });
  const contentOn = (device: SyncDevice) =>
    device.call('#hosts/logos/synced-host-logos.ts', 'readSyncedHostLogoBase64', 'cat.png');
  expect(await joinWith(phone, 'one')).toMatchObject({ config: { assetLogoWarnings: ['gone.png'] } });
  expect(await contentOn(phone)).toBe(picture);

  const host = { name: 'web', address: 'a', port: 22, authMode: 'manual' };
  await phone.call('#core/hosts/host-store.host.ts', 'saveHost', host);
  expect(await call(phone, 'automatic-sync', 'autoSyncCloud')).toMatchObject({ action: 'upload' });
  await call(phone, 'change-passphrase', 'changeCloudSyncPassphrase', 'one', 'two', true);
  expect(await joinWith(laptop, 'two')).toMatchObject({ action: 'download' });
  expect(await contentOn(laptop)).toBe(picture);
  expect(told.mock.calls.join()).toContain('1 logo assets could not be restored');
  told.mockRestore();
  await engine.close();
});
