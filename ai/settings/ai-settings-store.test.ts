/*
 * Follows the keys of the providers through saving, reading and transfer, against a test database.
 * The tests share that database and depend on their order: the first stores the profile 'mine'
 * with the key 'sk-1', and later ones build on it. Those that add profiles save the earlier
 * settings again at the end, so that the last test can expect no secrets at all once 'mine' is
 * gone.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { shownLive } from '#core/local-data/edit-conflict.ts';
import { readSharedSettings, sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { hydrateAIInSettings, moveAIKeysOut } from './ai-settings-record.ts';
import { readAISettings, saveAISettings } from './ai-settings-store.host.ts';
import { type BuiltinProfile, createBuiltinProfile } from './builtin-profile.ts';
import { getAISettings } from './stored-ai-settings.ts';

let host: TestDatabase;
let database: Database;

beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
});

afterAll(() => host.remove());

const profile = (apiKey: string) => ({ ...createBuiltinProfile('openai', 'mine'), apiKey });
/**
 * The whole record as text, so that a key is found in whatever field it might be.
 */
const stored = async () => JSON.stringify(await readSharedSettings(database));
/**
 * Reads past `readAISettings`, which would give a mark in place of the key.
 */
const keyNow = async () => (await getAISettings()).builtin.profiles.find(({ id }) => id === 'mine')?.apiKey;

test('keys are sealed, and other parts of the shared settings stay', async () => {
  // Written directly, to have a foreign part and an unknown field there before the first save.
  await setJSONValue(database, sharedSettingsKey, { sftp: { a: 1 }, ai: { externalCli: 'x' } });
  const settings = await getAISettings();
  await saveAISettings({ ...settings, builtin: { activeProfileId: 'mine', profiles: [profile('sk-1')] } });
  expect(await keyNow()).toBe('sk-1');
  expect(await stored()).not.toContain('sk-1');
  expect(await readSharedSettings(database)).toMatchObject({ sftp: { a: 1 }, ai: { externalCli: 'x' } });
});

test('a page copies, renames and saves a profile without having its key', async () => {
  const shown = await readAISettings();
  expect(JSON.stringify(shown)).not.toContain('sk-1');
  const [mine] = shown.builtin.profiles.filter(({ id }) => id === 'mine') as [BuiltinProfile];
  // The copy carries the mark of 'mine' under another id. Saving turns marks back into real keys,
  // so both ids end up with 'sk-1'.
  const profiles = [...shown.builtin.profiles, { ...mine, id: 'copy' }];
  await saveAISettings({ ...shown, builtin: { ...shown.builtin, profiles } }, shownLive(shown));
  const keys = (await getAISettings()).builtin.profiles.map(({ id, apiKey }) => [id, apiKey]);
  expect(Object.fromEntries(keys)).toMatchObject({ mine: 'sk-1', copy: 'sk-1' });
  // The form of a profile shows its own key.
  const edited = await readAISettings('mine');
  expect(edited.builtin.profiles.map(({ apiKey }) => apiKey)).toContain('sk-1');
  // `shown` has no 'copy', so this save removes that profile and its key.
  await saveAISettings(shown);
});

// Three states meet here: what was opened, what another save has stored since, and an edit based
// on the opened one. They are merged down to the fields of a profile: 'mine' gets its name from
// the first save and its model from the second.
test('a save leaves what has come since the settings were read', async () => {
  const opened = await getAISettings();
  const other = { ...profile('sk-2'), id: 'theirs' };
  const profiles = [...opened.builtin.profiles.map((each) => ({ ...each, name: 'Renamed' })), other];
  await saveAISettings({ ...opened, recentOutputLines: 20, builtin: { ...opened.builtin, profiles } });
  const mine = opened.builtin.profiles.map((each) => ({ ...each, model: 'mine' }));
  const edited = { ...opened, commandTimeoutSecs: 20, builtin: { ...opened.builtin, profiles: mine } };
  await saveAISettings(edited, shownLive(opened));
  const now = await getAISettings();
  expect(now).toMatchObject({ recentOutputLines: 20, commandTimeoutSecs: 20 });
  expect(now.builtin.profiles.find(({ id }) => id === 'theirs')).toMatchObject({ apiKey: 'sk-2' });
  expect(now.builtin.profiles.find(({ id }) => id === 'mine')).toMatchObject({
    ...{ name: 'Renamed', model: 'mine', apiKey: 'sk-1' },
  });
  await saveAISettings(opened);
});

// An unreadable key shows as an empty one, which on saving would normally mean removal. The save
// has to tell the two apart, and an export has to fail instead of going out without the key.
test("a key that can't be read is neither lost by a save nor left out of an export", async () => {
  const [row] = await database.all<{ sealed: string }>(`SELECT sealed FROM secrets WHERE name = 'ai/mine'`);
  await database.run(`UPDATE secrets SET sealed = 'sealed:v1:damaged' WHERE name = 'ai/mine'`);
  const settings = await getAISettings();
  expect(await keyNow()).toBe('');
  await saveAISettings({ ...settings, recentOutputLines: 10 });
  const hydrating = hydrateAIInSettings(database, await readSharedSettings(database));
  await expect(hydrating).rejects.toMatchObject({ code: 'secret_lost' });
  // Puts the original value back. An UPDATE changes only a row that exists, so had the save
  // deleted it, the key would still be empty on the next line.
  await database.run(`UPDATE secrets SET sealed = ? WHERE name = 'ai/mine'`, [row?.sealed ?? '']);
  expect(await keyNow()).toBe('sk-1');
});

test('a record travels with its keys and arrives without them', async () => {
  const travelling = await hydrateAIInSettings(database, await readSharedSettings(database));
  expect(JSON.stringify(travelling)).toContain('sk-1');
  // `moveAIKeysOut` writes the keys to the secrets at once but only returns the record. That is
  // why the key is already 'sk-2' below although no settings were saved.
  const arrived = await moveAIKeysOut(
    database,
    JSON.parse(JSON.stringify(travelling).replace('sk-1', 'sk-2')),
  );
  expect(JSON.stringify(arrived)).not.toContain('sk-');
  expect(await keyNow()).toBe('sk-2');
  // An array is no plain record, so the very same object comes back; `toBe` checks the identity.
  const list = { ai: ['odd'] };
  expect(await moveAIKeysOut(database, list)).toBe(list);
});

test('the key of a removed profile goes with it', async () => {
  const settings = await getAISettings();
  const profiles = settings.builtin.profiles.filter(({ id }) => id !== 'mine');
  await saveAISettings({ ...settings, builtin: { activeProfileId: '', profiles } });
  expect(await database.all('SELECT name FROM secrets')).toEqual([]);
});
