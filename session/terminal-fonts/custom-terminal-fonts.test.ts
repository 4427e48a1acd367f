/*
 * Takes custom terminal fonts through a host core that works in a temporary data folder: refusal,
 * import, listing, use as a preference and deletion. The setup opens the core and installs a
 * platform connected directly to it, which has to happen before the test calls `platform()`. The
 * one test follows a single font through its life, so its steps depend on their order: the refused
 * files come first and must leave nothing in the list, because the later checks expect exactly one
 * font.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createHostCore, type OpenHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { readSampleFont, withUnequalWidths } from '#lab/sample-font.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform, platform } from '#platform/platform.ts';
import { saveTerminalPreferences } from '#session/terminal-preferences/terminal-preferences-store.host.ts';
import { terminalThemeSettings } from '#session/terminal-preferences/terminal-theme-settings.ts';
import {
  deleteCustomTerminalFont,
  importCustomTerminalFont,
  listCustomTerminalFonts,
} from './custom-terminal-fonts.host.ts';

let core: OpenHostCore;
let folder: string;
beforeAll(async () => {
  process.env.VELMORA_KEYRING = '0';
  folder = await mkdtemp(join(tmpdir(), 'velmora-fonts-'));
  core = await createHostCore({ dataFolder: folder });
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));
});
afterAll(async () => {
  // Closed first, so that the core no longer works in the folder that the next line removes.
  await core.close();
  await rm(folder, { recursive: true });
});

/**
 * Each call overwrites the same `picked` file, so a pick must be imported before the next one. The
 * name is separate from the path: a case can claim any extension for any content.
 */
async function pick(fileName: string, content: Buffer) {
  const path = join(fileURLToPath(platform().files.cacheDirectory), 'picked');
  await writeFile(path, content);
  return { fileName, fileUri: pathToFileURL(path).href };
}

test('a font is imported once, used by every terminal, and gone when it is deleted', async () => {
  const sample = await readSampleFont();
  // The first case has valid content, so only its name can be the reason. 10_485_761 bytes are 10
  // MiB and one byte more.
  const refused: [file: string, content: Buffer, key: string][] = [
    ['font.woff', sample, 'selectFormat'],
    ['font.ttf', Buffer.alloc(0), 'empty'],
    ['font.ttf', Buffer.alloc(10_485_761), 'tooLarge'],
    ['font.ttf', withUnequalWidths(sample), 'notMonospaced'],
  ];
  for (const [name, content, key] of refused) {
    await expect
      .soft(pick(name, content).then(importCustomTerminalFont))
      .rejects.toThrow(`errors:fonts.${key}`);
  }

  const picked = await pick('My font.TTF ', sample);
  // Two imports of the same file at the same time must settle on one font, with one entry in the
  // list and one stored file.
  const [font, again] = await Promise.all([
    importCustomTerminalFont(picked),
    importCustomTerminalFont(picked),
  ]);
  expect(again).toEqual(font);
  expect(await listCustomTerminalFonts()).toEqual([font]);
  expect(font).toMatchObject({ name: 'DejaVu Sans Mono', format: 'ttf', size: sample.length });
  const stored = () => readdir(fileURLToPath(new URL('.', font.fileUri)));
  expect(await stored()).toEqual([font.fileName]);

  const shownFont = () => terminalThemeSettings.get().preferences.fontFamily;
  terminalThemeSettings.listen(() => {});
  await saveTerminalPreferences({ fontFamily: font.id });
  await expect.poll(shownFont).toBe(font.id);
  expect(platform().fonts.has(font.id)).toBe(true);
  await deleteCustomTerminalFont(font.id);
  // Nothing is saved after the deletion: a preference that names a deleted font must fall back by
  // itself.
  await expect.poll(shownFont).toBe('builtin:meslo');
  expect(await stored()).toEqual([]);
});
