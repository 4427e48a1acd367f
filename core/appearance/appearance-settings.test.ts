import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { getAppAppearanceSettings, saveAppLanguage, saveAppMode } from './appearance-settings.host.ts';

let host: TestDatabase;

beforeAll(async () => {
  host = await startTestDatabase();
});

afterAll(() => host.remove());

test('a choice is saved beside everything else, and only the language is for other devices too', async () => {
  expect(await getAppAppearanceSettings()).toEqual({ appMode: 'system', language: 'system' });
  const database = await openVelmoraDatabase();
  const others = { terminal: { fontSize: 14 }, appearance: { appMode: 3, language: 'fr', wallpaper: 'sea' } };
  await setJSONValue(database, 'settings_shared', others);
  const onLocalChange = vi.fn();
  subscribeLocalDataChanges(onLocalChange);

  await Promise.all([saveAppMode('dark'), saveAppMode('light')]);
  expect(onLocalChange).not.toHaveBeenCalled();
  await Promise.all([saveAppLanguage('en-US'), saveAppLanguage('en-US'), saveAppMode('dark')]);
  expect(onLocalChange).toHaveBeenCalledOnce();

  expect(await getJSONValue(database, 'settings_shared', null)).toEqual({
    terminal: { fontSize: 14 },
    appearance: { appMode: 'dark', language: 'en-US', wallpaper: 'sea' },
    updatedAt: expect.any(Number),
  });
});
