import type { Field, Fields } from './packet.ts';

/** What a server tells about a file; some tell less. */
export interface Attributes {
  /** Bytes. */
  size?: number;
  uid?: number;
  gid?: number;
  /** With the file's type. */
  mode?: number;
  /** Seconds since 1970. */
  modTime?: number;
}

const present = { size: 1, owner: 2, mode: 4, times: 8, extended: 0x80000000 } as const;

export function readAttributes(fields: Fields): Attributes {
  const flags = fields.uint32();
  const has = (flag: number) => (flags & flag) !== 0;
  const attributes: Attributes = {};
  if (has(present.size)) attributes.size = fields.uint64();
  if (has(present.owner)) {
    attributes.uid = fields.uint32();
    attributes.gid = fields.uint32();
  }
  if (has(present.mode)) attributes.mode = fields.uint32();
  if (has(present.times)) {
    fields.uint32(); // last read
    attributes.modTime = fields.uint32();
  }
  if (has(present.extended)) {
    for (let count = fields.uint32(); count > 0; count--) {
      fields.bytes();
      fields.bytes();
    }
  }
  return attributes;
}

/** For a change of owner or permissions. */
export function attributeFields({ uid, gid, mode }: Attributes): Field[] {
  const hasOwner = uid !== undefined && gid !== undefined;
  const flags = (hasOwner ? present.owner : 0) | (mode === undefined ? 0 : present.mode);
  return [flags, ...(hasOwner ? [uid, gid] : []), ...(mode === undefined ? [] : [mode & 0o7777])];
}

const typeBits = 0o170000;
const typeIs = (type: number) => (attributes: Attributes) => ((attributes.mode ?? 0) & typeBits) === type;

export const isDirectory = typeIs(0o040000);
export const isRegularFile = typeIs(0o100000);
export const isLink = typeIs(0o120000);
