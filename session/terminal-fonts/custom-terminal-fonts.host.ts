/*
 * Keeps the fonts a user has imported as copies in a private folder, with a list of them as one
 * JSON value in the database. The exported functions do their work inside withLocalDataAccess,
 * since an import or deletion reads the whole list and writes it back. Reading goes through
 * listStoredFonts, which drops malformed entries and those without a file. Changes to the list are
 * announced through customFontsChanged once they are stored.
 */
import { isPlainRecord } from '#contract/plain-record.ts';
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import { withLocalDataAccess } from '#core/local-data/local-data-queue.ts';
import { i18n } from '#core/localization/i18n.ts';
import { getPrivateStorageDirectory } from '#core/private-storage.ts';
import { platform } from '#platform/platform.ts';
import { customFontsChanged } from './custom-font-changes.ts';
import { inspectTerminalFont } from './inspect-terminal-font.ts';
import { CUSTOM_TERMINAL_FONT_PREFIX, isCustomTerminalFontFamily } from './terminal-font-options.ts';

/** A font that the user has imported. It stays on this device. */
export interface CustomTerminalFont {
  id: `custom:${string}`;
  name: string;
  /** These three are empty when the file lacks them. */
  familyName: string;
  fullName: string;
  postScriptName: string;
  fileName: string;
  /**
   * Worked out anew at each reading from fontDirectory and fileName; the stored value is ignored.
   */
  fileUri: string;
  format: 'ttf' | 'otf';
  /** Bytes. */
  size: number;
  md5: string | null;
  /** Milliseconds since 1970. */
  createdAt: number;
}

interface PickedFont {
  fileUri: string;
  /** As the user knows the file. */
  fileName: string;
}

const listKey = 'terminal_custom_fonts';
/**
 * 10 MiB. A file of exactly this size is still accepted.
 */
const maxFileSize = 10_485_760;

/** In the order of their import, without those whose file is gone. */
export const listCustomTerminalFonts = () =>
  withLocalDataAccess(async () => {
    const fonts = await listStoredFonts(await openVelmoraDatabase());
    // An entry without a usable time counts as 0 and so comes first.
    return fonts.sort((first, second) => first.createdAt - second.createdAt);
  });

/** A file that has been imported before gives the font of that time. */
export const importCustomTerminalFont = (picked: PickedFont) => withLocalDataAccess(() => importFont(picked));

/**
 * The checks of name, size and spacing come before anything is written, so a rejected file leaves
 * no trace.
 */
async function importFont(picked: PickedFont): Promise<CustomTerminalFont> {
  const { files } = platform();
  const format = await checkFontFile(picked);
  // "Mono.TTF" gives "Mono", as the extension and its dot take four characters. A bare ".ttf"
  // leaves nothing and gets the translated name.
  const fallbackName =
    picked.fileName.trim().slice(0, -`.${format}`.length).trim() || i18n.t('errors:fonts.custom');
  const facts = await inspectTerminalFont(picked.fileUri, fallbackName);
  if (!facts.monospaced) throw new AppError('errors:fonts.notMonospaced');

  const database = await openVelmoraDatabase();
  const fonts = await listStoredFonts(database);
  const md5 = await files.md5(picked.fileUri);
  // Compared by content, so a renamed file is recognised too. A font whose copy has vanished isn't
  // in this list and can be imported afresh.
  const known = fonts.find((font) => font.md5 === md5);
  if (known) return known;

  const id = crypto.randomUUID();
  // The random id keeps apart two different fonts that were picked under the same file name.
  const fileName = `${id}.${format}`;
  const fileUri = `${fontDirectory()}/${fileName}`;
  const [familyName, fullName, postScriptName] = [facts.familyName, facts.fullName, facts.postScriptName].map(
    (name) => name.trim(),
  ) as [string, string, string];
  try {
    await files.copy(picked.fileUri, fileUri);
    const font: CustomTerminalFont = {
      id: `${CUSTOM_TERMINAL_FONT_PREFIX}${id}` as CustomTerminalFont['id'],
      name: familyName || fullName || fallbackName,
      ...{ familyName, fullName, postScriptName, fileName, fileUri, format, md5 },
      size: (await files.inspect(fileUri))?.size ?? 0,
      createdAt: Date.now(),
    };
    // Entries that listStoredFonts left out are gone from the stored list after this.
    await setJSONValue(database, listKey, [...fonts, font]);
    customFontsChanged.emit();
    return font;
  } catch (error) {
    // If the list couldn't be saved, the copy would otherwise stay behind with no entry.
    await files.delete(fileUri);
    throw error;
  }
}

/** A terminal that still uses the font takes the default one. */
export const deleteCustomTerminalFont = (id: string) => withLocalDataAccess(() => deleteFont(id));

async function deleteFont(id: string): Promise<void> {
  const database = await openVelmoraDatabase();
  const fonts = await listStoredFonts(database);
  const deleted = fonts.find((font) => font.id === id);
  // An unknown id is no error, and nothing is announced.
  if (!deleted) return;
  // The list first: a file without an entry harms nobody.
  await setJSONValue(
    database,
    listKey,
    fonts.filter((font) => font !== deleted),
  );
  customFontsChanged.emit();
  await platform().files.delete(deleted.fileUri);
}

const fontDirectory = () => getPrivateStorageDirectory('terminal-fonts');

async function checkFontFile({ fileUri, fileName }: PickedFont): Promise<CustomTerminalFont['format']> {
  // Goes by the name alone: "Mono.OTF " gives "otf", and "Mono.woff" is refused.
  const format = /\.(ttf|otf)$/i.exec(fileName.trim())?.[1]?.toLowerCase();
  if (!format) throw new AppError('errors:fonts.selectFormat');
  const file = await platform().files.inspect(fileUri);
  if (!file) throw new AppError('errors:fonts.readFailed');
  if (file.size === 0) throw new AppError('errors:fonts.empty');
  if (file.size > maxFileSize) throw new AppError('errors:fonts.tooLarge');
  return format as CustomTerminalFont['format'];
}

async function listStoredFonts(handle: DatabaseHandle): Promise<CustomTerminalFont[]> {
  const stored = await getJSONValue<unknown>(handle, listKey, []);
  // An unreadable record turns into an empty array, which flatMap drops, so one bad entry doesn't
  // cost the others.
  const fonts = (Array.isArray(stored) ? stored : []).flatMap((record) => readFont(record) ?? []);
  if (fonts.length === 0) return [];
  // One listing of the folder answers for all fonts.
  const present = new Set((await platform().files.list(fontDirectory())).map((file) => file.name));
  return fonts.filter((font) => present.has(font.fileName));
}

/**
 * Requires an id, a name, a file name and a known format. Other fields fall back: a missing family
 * name to the name, a size that is no number to 0.
 */
function readFont(stored: unknown): CustomTerminalFont | null {
  if (!isPlainRecord(stored)) return null;
  const { id, format, fileName, md5, size, createdAt } = stored;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const name = text(stored.name);
  if (!isCustomTerminalFontFamily(id) || !name || !text(fileName)) return null;
  if (format !== 'ttf' && format !== 'otf') return null;
  return {
    id,
    name,
    familyName: text(stored.familyName) || name,
    fullName: text(stored.fullName),
    postScriptName: text(stored.postScriptName),
    fileName: text(fileName),
    // The app's folder may have moved since.
    fileUri: `${fontDirectory()}/${text(fileName)}`,
    format,
    size: Number(size) || 0,
    md5: typeof md5 === 'string' ? md5 : null,
    createdAt: Number(createdAt) || 0,
  };
}
