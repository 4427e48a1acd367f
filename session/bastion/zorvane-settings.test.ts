import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { getZorvaneSettings } from './stored-zorvane-settings.ts';
import { requireAccess } from './zorvane-assets.ts';
import { getZorvaneProfileLabel, normalizeZorvaneProfile, type ZorvaneProfile } from './zorvane-profile.ts';
import {
  hydrateZorvaneInSettings,
  moveZorvaneSecretsOut,
  updateZorvaneSettings,
} from './zorvane-settings-record.ts';

let data: TestDatabase;
let database: Database;
beforeAll(async () => {
  data = await startTestDatabase();
  database = await openVelmoraDatabase();
});
afterAll(() => data.remove());
beforeEach(() => setJSONValue(database, 'settings_shared', { terminal: { fontSize: 14 }, updatedAt: 1 }));

const profile = (id: string, changes: object = {}) =>
  normalizeZorvaneProfile({
    id,
    apiToken: `SECRET ${id}`,
    mtlsP12Data: 'SECRETp12',
    customHeaders: [{ name: ' X-Door ', value: ' SECRET header' }, { name: ' ' }, 5],
    ...changes,
  });
const stored = () => getJSONValue<Record<string, unknown>>(database, 'settings_shared', {});

test('instances come back with their secrets, which the record itself never holds', async () => {
  const settings = { activeProfileId: 'gone', profiles: [profile('a'), profile('b')] };
  expect(await updateZorvaneSettings(() => settings)).toEqual({ ...settings, activeProfileId: 'a' });
  expect(await getZorvaneSettings()).toEqual({ ...settings, activeProfileId: 'a' });
  expect(JSON.stringify(await stored())).not.toContain('SECRET');
  expect(await stored()).toMatchObject({ terminal: { fontSize: 14 } });

  await updateZorvaneSettings(() => ({ activeProfileId: 'b', profiles: [profile('b')] }));
  // A new one with the same id must not find the old token.
  const record = await stored();
  await setJSONValue(database, 'settings_shared', { ...record, zorvane: { profiles: [{ id: 'a' }] } });
  expect((await getZorvaneSettings()).profiles[0]?.apiToken).toBe('');
});

test('secrets that can not be read concern their instance only, and outlive a save', async () => {
  await updateZorvaneSettings(() => ({ activeProfileId: 'a', profiles: [profile('a'), profile('b')] }));
  const sealed = await database.all('SELECT * FROM secrets');
  await database.run("UPDATE secrets SET sealed = 'sealed:v1:damaged' WHERE name = 'zorvane/a'");
  const settings = await getZorvaneSettings();
  const [locked, open] = settings.profiles as [ZorvaneProfile, ZorvaneProfile];
  expect(locked).toMatchObject({ apiToken: '', isLocked: true });
  expect(open).toEqual(profile('b'));
  expect(() => requireAccess(locked)).toThrow('errors:secretUnreadable');
  await expect(hydrateZorvaneInSettings(database, await stored())).rejects.toThrow();

  await updateZorvaneSettings(() => ({ ...settings, profiles: [{ ...locked, name: 'renamed' }, open] }));
  expect(JSON.stringify(await stored())).not.toContain('isLocked');
  for (const { name, sealed: text } of sealed as { name: string; sealed: string }[]) {
    await database.run('UPDATE secrets SET sealed = ? WHERE name = ?', [text, name]);
  }
  expect((await getZorvaneSettings()).profiles[0]).toEqual(profile('a', { name: 'renamed' }));
});

test('sync carries secrets to other devices, and one that was removed there does not come back', async () => {
  const settings = { activeProfileId: 'a', profiles: [profile('a'), profile('b')] };
  await updateZorvaneSettings(() => settings);
  expect(await hydrateZorvaneInSettings(database, await stored())).toMatchObject({ zorvane: settings });

  const received = { activeProfileId: 'a', profiles: [profile('a', { apiToken: '' })] };
  await database.transaction(async (handle) => {
    const record = await moveZorvaneSecretsOut(handle, { zorvane: received, updatedAt: 2 });
    expect(JSON.stringify(record)).not.toContain('SECRET');
    await setJSONValue(handle, 'settings_shared', record);
  });
  expect(await getZorvaneSettings()).toEqual(received);
});

test('anything makes a complete profile', () => {
  const odd = {
    baseUrl: ' https://zorvane.test/a// ',
    sshPort: 22.7,
    rdpPort: '1',
    upstreamProxyType: 'SOCKS5',
  };
  expect(normalizeZorvaneProfile(odd)).toMatchObject({
    baseUrl: 'https://zorvane.test/a',
    sshPort: 22,
    rdpPort: 3390,
    sshProxyEnabled: true,
    upstreamProxyType: 'http',
    customHeaders: [],
  });
});

test.each([
  ['Office', 'https://zorvane.test', 'Office'],
  ['', 'https://zorvane.test:8443/a', 'zorvane.test:8443'],
  ['', 'not a URL', 'not a URL'],
  ['', '', 'Zorvane'],
])('the label of "%s" at "%s" is "%s"', (name, baseUrl, label) => {
  expect(getZorvaneProfileLabel({ name, baseUrl })).toBe(label);
});
