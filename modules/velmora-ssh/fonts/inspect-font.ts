import type { TerminalFontFacts } from '#contract/ssh/fonts.ts';

/** Numbers that the format gives to names. */
const names = { family: 1, full: 4, postScript: 6, typographicFamily: 16 };
const windows = 3;
const macintosh = 1;
const english = 0x409;

/** Reads a TrueType or OpenType font. Throws when it is none, or damaged. */
export function inspectFont(file: Buffer, fallbackName: string): TerminalFontFacts {
  try {
    const table = openTables(file);
    const name = createNameReader(table('name'));
    return {
      monospaced: isMonospaced(table),
      familyName: name(names.typographicFamily) || name(names.family) || name(names.full) || fallbackName,
      fullName: name(names.full),
      postScriptName: name(names.postScript),
    };
  } catch (cause) {
    throw new Error('The font file is damaged or has another format.', { cause });
  }
}

type Tables = (tag: string) => Buffer;

function openTables(file: Buffer): Tables {
  const kind = file.toString('latin1', 0, 4);
  if (kind !== '\0\x01\0\0' && kind !== 'OTTO' && kind !== 'true') throw new Error('Not a font.');
  const tables = new Map<string, Buffer>();
  for (let index = 0; index < file.readUInt16BE(4); index++) {
    const entry = 12 + 16 * index;
    const start = file.readUInt32BE(entry + 8);
    tables.set(
      file.toString('latin1', entry, entry + 4),
      file.subarray(start, start + file.readUInt32BE(entry + 12)),
    );
  }
  return (tag) => {
    const found = tables.get(tag);
    if (!found) throw new Error(`The table "${tag}" is missing.`);
    return found;
  };
}

function createNameReader(table: Buffer): (id: number) => string {
  const texts = table.subarray(table.readUInt16BE(4));
  const records = Array.from({ length: table.readUInt16BE(2) }, (_, index) => {
    const [system, , language, id, length, start] = Array.from({ length: 6 }, (_, field) =>
      table.readUInt16BE(6 + 12 * index + 2 * field),
    ) as [number, number, number, number, number, number];
    const text = texts.subarray(start, start + length);
    const isMacintosh = system === macintosh;
    return {
      id,
      // An English name, if there is one.
      rank: system === windows && language === english ? 0 : isMacintosh ? 2 : 1,
      read: () => (isMacintosh ? text.toString('latin1') : Buffer.from(text).swap16().toString('utf16le')),
    };
  }).sort((first, second) => first.rank - second.rank);
  return (id) =>
    records
      .find((record) => record.id === id)
      ?.read()
      .trim() ?? '';
}

/** Measures the letters: the mark that a font may bear is missing in some and wrong in others. */
function isMonospaced(table: Tables): boolean {
  const glyphOf = readCharacterMap(table('cmap'));
  const widths = table('hmtx');
  const widthCount = table('hhea').readUInt16BE(34);
  const found = new Set<number>();
  for (let code = 0x20; code < 0x7f; code++) {
    const glyph = glyphOf(code);
    // Glyphs beyond the last width share it.
    if (glyph) found.add(widths.readUInt16BE(4 * Math.min(glyph, widthCount - 1)));
  }
  return found.size === 1;
}

/** Only for characters of the Basic Multilingual Plane, which every text font has in this form. */
function readCharacterMap(table: Buffer): (code: number) => number {
  const maps = Array.from({ length: table.readUInt16BE(2) }, (_, index) =>
    table.subarray(table.readUInt32BE(8 + 8 * index)),
  );
  const map = maps.find((found) => found.readUInt16BE(0) === 4);
  if (!map) throw new Error('The characters are listed in an unknown form.');
  const segments = map.readUInt16BE(6) / 2;
  const read = (column: number, index: number) =>
    map.readUInt16BE(14 + 2 * (column * segments + index) + (column ? 2 : 0));
  return (code) => {
    for (let index = 0; index < segments; index++) {
      if (read(0, index) < code) continue;
      const start = read(1, index);
      if (start > code) return 0;
      const delta = read(2, index);
      const offset = read(3, index);
      if (offset === 0) return (code + delta) & 0xffff;
      const place = 16 + 2 * (3 * segments + index) + offset + 2 * (code - start);
      const glyph = map.readUInt16BE(place);
      return glyph ? (glyph + delta) & 0xffff : 0;
    }
    return 0;
  };
}
