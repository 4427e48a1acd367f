/*
 * Tests how terminal preferences are saved and read, and how synced themes join the built-in ones,
 * on a test database. The database is started once for all tests and not emptied between them: the
 * first test expects plain defaults, so nothing may store preferences before it. The second test
 * needs no database, as it only normalises values.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { defaultTerminalTheme } from '#session/default-terminal-theme.ts';
import { defaultTerminalPreferences, normalizeTerminalPreferences } from './terminal-preferences.ts';
import { getTerminalPreferences, saveTerminalPreferences } from './terminal-preferences-store.host.ts';
import { listTerminalThemePresets, resolveTerminalThemePreset } from './terminal-theme.ts';

let data: TestDatabase;
beforeAll(async () => {
  data = await startTestDatabase();
});
afterAll(() => data.remove());

test('a save changes its own fields alone, and tells sync of what other devices shall know', async () => {
  expect(await getTerminalPreferences()).toEqual(defaultTerminalPreferences);
  const database = await openVelmoraDatabase();
  // The size is text and `desktopOnly` is no field that the preferences read: the save has to
  // replace the first and keep the second.
  const stored = { fontSize: '14', desktopOnly: 1, showLatency: true };
  await setJSONValue(database, 'settings_shared', { appearance: { language: 'fr' }, terminal: stored });
  const onLocalChange = vi.fn();
  subscribeLocalDataChanges(onLocalChange);

  // Saves at the same time must not undo each other. Neither is news for sync: `fontSize` stays on
  // this device, and `showLatency` was already true.
  await Promise.all([
    saveTerminalPreferences({ fontSize: 16.4 }),
    saveTerminalPreferences({ showLatency: true }),
  ]);
  expect(onLocalChange).not.toHaveBeenCalled();
  await saveTerminalPreferences({ showLatency: false });
  expect(onLocalChange).toHaveBeenCalledOnce();
  // Compares the whole value, so defaults of fields that nobody saved must not be written either.
  // 16.4 is stored as 16.
  expect(await getJSONValue(database, 'settings_shared', null)).toEqual({
    appearance: { language: 'fr' },
    terminal: { fontSize: 16, desktopOnly: 1, showLatency: false },
    updatedAt: expect.any(Number),
  });
});

test('whatever was stored, the preferences can be used', () => {
  // The second record names only what differs from the defaults. 8.6 is rounded to 9, 60_000 is
  // cut to the maximum of 50_000, and NaN gives way to the default 13. `rightClickPaste` counts
  // only while `rightClickAction` is absent.
  const cases: [stored: Record<string, unknown>, read: Record<string, unknown>][] = [
    [
      { fontSize: 8.6, scrollback: 60_000 },
      { fontSize: 9, scrollback: 50_000 },
    ],
    [
      { fontSize: Number.NaN, lineHeight: 1.33 },
      { fontSize: 13, lineHeight: 1.33 },
    ],
    [{ rightClickPaste: true }, { rightClickAction: 'paste' }],
    [{ rightClickPaste: true, rightClickAction: 'none' }, { rightClickAction: 'none' }],
    [
      { darkThemeId: ' ', fontFamily: 'monospace' },
      { darkThemeId: 'velmora-dark', fontFamily: 'system:monospace' },
    ],
    [{ fontFamily: 'toString', keywordHighlight: [] }, { fontFamily: 'builtin:meslo' }],
  ];
  for (const [stored, read] of cases) {
    expect.soft(normalizeTerminalPreferences(stored)).toEqual({ ...defaultTerminalPreferences, ...read });
  }
});

test('synced themes come before the built-in ones, with every colour that a terminal needs', async () => {
  const database = await openVelmoraDatabase();
  const add = (id: string, payload: string) =>
    database.run('INSERT INTO terminal_themes (id, updatedAt, payload) VALUES (?, 1, ?)', [id, payload]);
  // Shares its id with a built-in theme. Its red is no hex colour, so the default theme's red must
  // take its place.
  const theme = {
    id: 'dracula',
    name: 'Mine',
    type: 'dark',
    value: { background: '#000001', red: 'red; x' },
  };
  await add('dracula', JSON.stringify(theme));
  await add('day', JSON.stringify({ ...theme, type: 'light' }));
  // Not valid JSON: it must be left out without an error.
  await add('damaged', '{');

  const presets = await listTerminalThemePresets();
  // One synced theme and the 19 built-in ones; the light and the damaged one are gone. A further
  // built-in theme changes this number.
  expect(presets.map(({ custom }) => custom)).toEqual([true, ...Array(19).fill(undefined)]);
  const { name, value } = resolveTerminalThemePreset(presets, 'dracula');
  expect([name, value]).toEqual(['Mine', { ...defaultTerminalTheme, background: '#000001' }]);
  expect(resolveTerminalThemePreset(presets, 'gone').id).toBe('velmora-dark');
});
