import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { writeStoredHost } from '#core/hosts/host-records.ts';
import { listHosts, saveHost } from '#core/hosts/host-store.host.ts';
import { subscribeCloudSyncLocalChanges } from '#core/local-data/local-change-events.ts';
import { localDataMutation, notSynced } from '#core/local-data/local-data-mutation.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { subscribeCloudSyncConfigChanges, subscribeCloudSyncScheduleChanges } from './cloud-sync-changes.ts';
import { cloudSyncConfigKey } from './cloud-sync-config-record.ts';
import {
  clearCloudSyncConfig,
  commitCloudSyncData,
  forgetSyncPassphrase,
  getCloudSyncConfig,
  getRememberedSyncPassphrase,
  rememberSyncPassphrase,
  saveCloudSyncConfig,
  updateCloudSyncConfig,
} from './cloud-sync-config-store.ts';
import { createDefaultCloudSyncConfig, normalizeAutoSyncIntervalSeconds } from './cloud-sync-defaults.ts';
import { keepSnapshot, listKeptSnapshots, readKeptSnapshot, sealClearSnapshot } from './kept-snapshots.ts';
import { getSyncDiagnosticText } from './sync-diagnostics.ts';

let host: TestDatabase;
let database: Database;
const heard: string[] = [];

beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
  subscribeCloudSyncConfigChanges(() => heard.push('config'));
  subscribeCloudSyncScheduleChanges(() => {
    heard.push('schedule');
    throw new Error('The listener fails.');
  });
  subscribeCloudSyncLocalChanges(() => heard.push('local change'));
});

beforeEach(async () => {
  await clearCloudSyncConfig();
  heard.length = 0;
});

afterAll(() => host.remove());

const config = createDefaultCloudSyncConfig('me', 'me@test');
const computer = { name: 'web', address: 'a', port: 22, authMode: 'manual' } as const;
const storedText = async () => JSON.stringify(await database.all('SELECT value FROM app_kv'));
const store = (text: string) =>
  database.run('UPDATE app_kv SET value = ? WHERE key = ?', [text, cloudSyncConfigKey]);

test('a configuration comes back whole, and its secrets are sealed', async () => {
  const saved = {
    ...config,
    provider: 'sftp' as const,
    sftp: { ...config.sftp, host: 's', password: 'hunter2', privateKey: 'BEGIN KEY' },
    github: { ...config.github, token: 'ghp_1' },
    autoSyncIntervalSeconds: 5,
    lastSyncData: 'encrypted',
    lastSyncLineage: { id: 'last', generation: 1, ancestors: [] },
    future: 'kept',
  };
  await saveCloudSyncConfig(saved);
  expect(heard).toEqual(['config', 'schedule']);
  expect(await getCloudSyncConfig()).toEqual({ ...saved, autoSyncIntervalSeconds: 10 });
  expect(await storedText()).not.toMatch(/hunter2|BEGIN KEY|ghp_1/);
  const updated = await updateCloudSyncConfig((current) => ({
    ...current,
    github: { ...current.github, token: '' },
  }));
  expect(await getCloudSyncConfig()).toEqual(updated);
  expect(updated).toMatchObject({ lastSyncData: 'encrypted', sftp: { password: 'hunter2' } });
  await sealClearSnapshot('last', 'the whole library');
  await clearCloudSyncConfig();
  expect(await getCloudSyncConfig()).toBeNull();
  expect(await database.all('SELECT name FROM secrets')).toEqual([]);
});

test('of the snapshots that were synced long ago few are kept, but some of every age', async () => {
  const ancestors: string[] = [];
  for (let generation = 1; generation <= 300; generation++) {
    const id = `${generation}`;
    await saveCloudSyncConfig({
      ...config,
      lastSyncData: id,
      lastSyncLineage: { id, generation, ancestors: [...ancestors] },
    });
    ancestors.unshift(id);
  }
  const steps = (await listKeptSnapshots()).map(({ generation }) => 300 - generation);
  const ages = steps.filter((count) => count > 100).map((count) => Math.floor(Math.log2(count)));
  expect(ages).toEqual([6, 7, 8]);
});

test('an older record gets what it lacks', async () => {
  await saveCloudSyncConfig(config);
  const old = { ownerAccountId: 'me', sftp: { host: 's', password: 'remnant' }, s3: null, localDirty: null };
  await store(JSON.stringify(old));
  const { sftp, ...others } = config;
  expect(await getCloudSyncConfig()).toEqual({
    ...others,
    ownerAccountMail: '',
    sftp: { ...sftp, host: 's' },
  });
});

test('a local change is marked, also while the secrets are out of reach', async () => {
  await saveHost(computer);
  expect(heard).toEqual([]);
  const future = Date.now() + 1e9;
  await saveCloudSyncConfig({
    ...config,
    localDirtyAt: future,
    webdav: { ...config.webdav, password: 'pw' },
  });
  await database.run(`UPDATE secrets SET sealed = 'sealed:v1:damaged'`);
  heard.length = 0;
  await saveHost(computer);
  expect(heard).toEqual(['config', 'local change']);
  await expect(getCloudSyncConfig()).rejects.toMatchObject({ code: 'secret_lost' });
  await expect(updateCloudSyncConfig(() => null)).rejects.toMatchObject({ code: 'secret_lost' });
  await database.run('DELETE FROM secrets');
  expect(await getCloudSyncConfig()).toMatchObject({
    localDirty: true,
    localDirtyAt: future,
    localRevision: 1,
  });
});

test('a change and its mark are stored together, or neither is', async () => {
  await saveCloudSyncConfig(config);
  const before = await listHosts();
  const failing = localDataMutation(async (handle) => {
    await writeStoredHost(handle, { id: 'h', name: 'h', address: 'a', port: 22, createdAt: 1, updatedAt: 1 });
    throw new Error('the last step fails');
  });
  await expect(failing()).rejects.toThrow('the last step fails');
  expect(await listHosts()).toEqual(before);
  expect(await getCloudSyncConfig()).toMatchObject({ localDirty: false });
  await localDataMutation(async () => notSynced('of this device'))();
  expect(await getCloudSyncConfig()).toMatchObject({ localDirty: false });
});

test.each(['{"ownerAccountId":"   "}', '[1]', '{"sftp": hunter2'])(
  'a damaged configuration is reported until it is removed, and the library goes on: %s',
  async (text) => {
    await saveCloudSyncConfig(config);
    await store(text);
    heard.length = 0;
    const before = await listHosts();
    await saveHost(computer);
    for (const failing of [getCloudSyncConfig(), updateCloudSyncConfig(() => config)]) {
      await expect(failing).rejects.toThrow('errors:sync.configInvalid');
    }
    expect(await listHosts()).toHaveLength(before.length + 1);
    expect(heard).toEqual([]);
    await clearCloudSyncConfig();
    expect(heard).toEqual(['config', 'schedule', 'schedule']);
    expect(await getCloudSyncConfig()).toBeNull();
  },
);

test('a place that refuses every upload fills no disk with them', async () => {
  const upload = { localRevision: 1, assetLogos: [] };
  for (const generation of [1, 2, 3, 4, 5, 6]) {
    await keepSnapshot({ id: `${generation}`, generation, version: 1, upload }, 'x'.repeat(4_000_000));
  }
  expect((await listKeptSnapshots()).map(({ id }) => id)).toEqual(['6', '5', '4', '3']);
  expect(await readKeptSnapshot('2')).toBeNull();
});

test('the last failure can be sent along with a report', async () => {
  await saveCloudSyncConfig(config);
  await store('{}');
  await expect(getCloudSyncConfig()).rejects.toThrow();
  expect(JSON.parse(getSyncDiagnosticText())).toEqual({
    time: expect.stringMatching(/^\d{4}-.*Z$/),
    stage: 'load-configuration',
    reason: 'invalid-owner-id',
    causes: [{ name: 'AppError', translationKey: 'errors:sync.configInvalid' }],
  });
});

test('without a configuration nothing is synced', async () => {
  expect(await updateCloudSyncConfig(() => config)).toBeNull();
  const nothing = async () => {};
  await expect(commitCloudSyncData(() => config, nothing)).rejects.toThrow('errors:sync.configRemoved');
  expect(heard).toEqual([]);
});

test('whoever hears of a configuration finds its sync password', async () => {
  const found: Promise<string | null>[] = [];
  const unlisten = subscribeCloudSyncConfigChanges(() => found.push(getRememberedSyncPassphrase()));
  await saveCloudSyncConfig(config, 'secret');
  await saveCloudSyncConfig(config);
  await saveCloudSyncConfig(config, null);
  unlisten();
  expect(await Promise.all(found)).toEqual(['secret', 'secret', null]);
});

test('the sync password is remembered, sealed, until it is forgotten', async () => {
  expect(await getRememberedSyncPassphrase()).toBeNull();
  await rememberSyncPassphrase(' secret ');
  expect(await getRememberedSyncPassphrase()).toBe(' secret ');
  expect(await storedText()).not.toContain('secret');
  await forgetSyncPassphrase();
  expect(await getRememberedSyncPassphrase()).toBeNull();
  expect(heard).toEqual(['schedule', 'schedule']);
});

test.each([
  [0.2, 10],
  [10.5, 11],
  [3601, 3600],
  [0, 30],
  [Number.NaN, 30],
  ['60', 30],
])('an interval of %s seconds becomes %s', (given, seconds) =>
  expect(normalizeAutoSyncIntervalSeconds(given)).toBe(seconds),
);
