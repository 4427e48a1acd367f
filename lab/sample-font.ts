import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { inflateSync } from 'node:zlib';

/** For tests: DejaVu Sans Mono as a TTF file, unpacked from the form that web pages load. */
export async function readSampleFont(): Promise<Buffer> {
  const packed = await readFile(
    fileURLToPath(import.meta.resolve('@fontsource/dejavu-mono/files/dejavu-mono-latin-400-normal.woff')),
  );
  const count = packed.readUInt16BE(12);
  const header = Buffer.alloc(12 + 16 * count);
  packed.copy(header, 0, 4, 8);
  header.writeUInt16BE(count, 4);
  const tables: Buffer[] = [];
  let at = header.length;
  for (let index = 0; index < count; index++) {
    const entry = 44 + 20 * index;
    const [start, packedLength, length, checksum] = [4, 8, 12, 16].map((field) =>
      packed.readUInt32BE(entry + field),
    ) as [number, number, number, number];
    const content = packed.subarray(start, start + packedLength);
    const table = Buffer.alloc(Math.ceil(length / 4) * 4);
    (packedLength < length ? inflateSync(content) : content).copy(table);
    packed.copy(header, 12 + 16 * index, entry, entry + 4);
    header.writeUInt32BE(checksum, 16 + 16 * index);
    header.writeUInt32BE(at, 20 + 16 * index);
    header.writeUInt32BE(length, 24 + 16 * index);
    tables.push(table);
    at += table.length;
  }
  return Buffer.concat([header, ...tables]);
}

/** The same, but its letters have a width each. */
export function withUnequalWidths(font: Buffer): Buffer {
  const changed = Buffer.from(font);
  const header = changed.readUInt32BE(changed.indexOf('hhea') + 8);
  // So far all share one. What follows it in the file is now read as the others.
  changed.writeUInt16BE(200, header + 34);
  return changed;
}
