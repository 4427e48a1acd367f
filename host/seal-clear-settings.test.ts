/*
 * Puts clear secrets into a test database on disk and checks them from three sides: what the
 * settings readers return, what the stored record holds, and which bytes lie in the database
 * folder. Reading comes first and must leave the record as it is; sealing follows, and the same
 * reads must give the same secrets.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import { getAISettings } from '#ai/settings/stored-ai-settings.ts';
import type { Database } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { sharedSettingsKey } from '#core/local-data/shared-settings.ts';
import { getZorvaneSettings } from '#session/bastion/stored-zorvane-settings.ts';
import { normalizeZorvaneProfile } from '#session/bastion/zorvane-profile.ts';
import { updateZorvaneSettings } from '#session/bastion/zorvane-settings-record.ts';
import { startTestDatabase, type TestDatabase } from './database/test-database.ts';
import { sealClearSettings } from './seal-clear-settings.ts';

let host: TestDatabase;
let database: Database;
beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
});
afterAll(() => host.remove());

test('secrets that an earlier version left in settings are sealed by the start, not by who reads them', async () => {
  const older = normalizeZorvaneProfile({ id: 'a', apiToken: 'older', mtlsP12Data: 'certificate' });
  // The clear record below has the same id, 'a', but no certificate. The expected instance joins
  // both: its token replaces 'older', while the certificate survives from here.
  await updateZorvaneSettings(() => ({ activeProfileId: 'a', profiles: [older] }));
  const onLocalChange = vi.fn();
  subscribeLocalDataChanges(onLocalChange);
  const old = {
    updatedAt: 1,
    ai: { builtin: { profiles: [{ ...createBuiltinProfile('openai', 'mine'), apiKey: 'SECRET-key' }] } },
    zorvane: { profiles: [{ id: 'a', apiToken: 'SECRET-token' }] },
  };
  await setJSONValue(database, sharedSettingsKey, old);
  const stored = () => getJSONValue<unknown>(database, sharedSettingsKey, null);
  const expectReadable = async () => {
    const { profiles } = (await getAISettings()).builtin;
    expect(profiles.find(({ id }) => id === 'mine')).toMatchObject({ apiKey: 'SECRET-key' });
    const [instance] = (await getZorvaneSettings()).profiles;
    expect(instance).toMatchObject({ apiToken: 'SECRET-token', mtlsP12Data: 'certificate' });
  };
  await expectReadable();
  expect(await stored()).toEqual(old);

  await sealClearSettings();
  await expectReadable();
  // The time stays 1, since sealing changes how secrets are kept and not what the user has set.
  expect(await stored()).toMatchObject({ updatedAt: 1 });
  // Old content may linger in parts of a file that no query shows, so the raw bytes are searched.
  // Read as latin1, a byte becomes one character and nothing fails to decode.
  const files = readdirSync(host.folder).map((name) => readFileSync(join(host.folder, name), 'latin1'));
  expect(files.join('')).not.toContain('SECRET');
  expect(onLocalChange).not.toHaveBeenCalled();
});
