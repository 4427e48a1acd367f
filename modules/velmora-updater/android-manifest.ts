// The manifest of an Android package is XML in a binary form. Only its outermost element is of interest here.

export interface PackageFacts {
  packageName: string;
  versionCode: number;
}

const chunk = { texts: 0x0001, resourceIds: 0x0180, elementStart: 0x0102 };
const versionCodeId = 0x0101021b;
const wholeNumberTypes = [0x10, 0x11];
const utf8Flag = 0x100;
/** In bytes. Names are shorter, and a damaged manifest could give the same long text a million times. */
const longestText = 512;

/** Throws for anything else, as does reading beyond the end. */
export function readAndroidManifest(xml: Buffer): PackageFacts {
  let texts: string[] = [];
  let ids: number[] = [];
  let at = xml.readUInt16LE(2);
  while (at < xml.length) {
    const type = xml.readUInt16LE(at);
    const size = xml.readUInt32LE(at + 4);
    if (size < 8) break;
    const part = xml.subarray(at, at + size);
    if (type === chunk.texts) texts = readTexts(part);
    if (type === chunk.resourceIds) ids = readNumbers(part, 8, (size - 8) / 4);
    if (type === chunk.elementStart) return readFacts(part, texts, ids);
    at += size;
  }
  throw new Error('The manifest of the package has no content.');
}

function readFacts(element: Buffer, texts: string[], ids: number[]): PackageFacts {
  const start = 16 + element.readUInt16LE(24);
  const size = element.readUInt16LE(26);
  const count = element.readUInt16LE(28);
  let packageName = '';
  let versionCode = 0;
  for (let index = 0; index < count; index++) {
    const attribute = element.subarray(start + index * size);
    const name = attribute.readUInt32LE(4);
    const value = attribute.readUInt32LE(16);
    if (ids[name] === versionCodeId && wholeNumberTypes.includes(attribute.readUInt8(15)))
      versionCode = value;
    else if (ids[name] === undefined && texts[name] === 'package') packageName = texts[value] ?? '';
  }
  if (texts[element.readUInt32LE(20)] !== 'manifest' || !packageName || !versionCode)
    throw new Error('The manifest of the package names no app.');
  return { packageName, versionCode };
}

function readTexts(pool: Buffer): string[] {
  const isUTF8 = (pool.readUInt32LE(16) & utf8Flag) !== 0;
  const start = pool.readUInt32LE(20);
  const places = readNumbers(pool, pool.readUInt16LE(2), pool.readUInt32LE(8));
  return places.map((place) => (isUTF8 ? readUTF8(pool, start + place) : readUTF16(pool, start + place)));
}

/** A length takes a second unit when the first has its highest bit set. */
function readUTF16(pool: Buffer, at: number): string {
  const first = pool.readUInt16LE(at);
  const isLong = first >= 0x8000;
  const length = isLong ? ((first & 0x7fff) << 16) | pool.readUInt16LE(at + 2) : first;
  const start = at + (isLong ? 4 : 2);
  // Copied, as Node writes past its memory when such a text begins at an odd place and is cut in the middle of a letter.
  return Buffer.from(pool.subarray(start, start + Math.min(length * 2, longestText))).toString('utf16le');
}

/** The length in characters stands before the one in bytes. */
function readUTF8(pool: Buffer, at: number): string {
  const inBytes = at + (pool.readUInt8(at) >= 0x80 ? 2 : 1);
  const first = pool.readUInt8(inBytes);
  const isLong = first >= 0x80;
  const length = isLong ? ((first & 0x7f) << 8) | pool.readUInt8(inBytes + 1) : first;
  const start = inBytes + (isLong ? 2 : 1);
  return pool.toString('utf8', start, start + Math.min(length, longestText));
}

function readNumbers(part: Buffer, start: number, count: number): number[] {
  if (start + count * 4 > part.length) throw new RangeError('The manifest of the package is damaged.');
  return Array.from({ length: count }, (_, index) => part.readUInt32LE(start + index * 4));
}
