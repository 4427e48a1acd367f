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

/** For a change of length, owner or permissions. */
export function attributeFields({ size, uid, gid, mode }: Attributes): Field[] {
  const hasOwner = uid !== undefined && gid !== undefined;
  const flags =
    (size === undefined ? 0 : present.size) |
    (hasOwner ? present.owner : 0) |
    (mode === undefined ? 0 : present.mode);
  return [
    flags,
    ...(size === undefined ? [] : [BigInt(size)]),
    ...(hasOwner ? [uid, gid] : []),
    ...(mode === undefined ? [] : [mode & 0o7777]),
  ];
}

const typeBits = 0o170000;
const typeIs = (type: number) => (attributes: Attributes) => ((attributes.mode ?? 0) & typeBits) === type;

export const isDirectory = typeIs(0o040000);
export const isLink = typeIs(0o120000);
const isRegularFile = typeIs(0o100000);
/** Some servers tell the permissions alone. */
const isUntold = typeIs(0);

/** Whether content can be read and written there, as far as the server tells. */
export const isFile = (attributes: Attributes): boolean => isRegularFile(attributes) || isUntold(attributes);

/** Fills in type and permissions from a line as "ls -l" prints it, where only that tells them. */
export function completedFrom(line: string, attributes: Attributes): Attributes {
  const [, letter = '', permissions = ''] = /^([dl-])([rwxsStT-]{9})/.exec(line) ?? [];
  if (!letter || !isUntold(attributes)) return attributes;
  const type = { d: 0o040000, l: 0o120000 }[letter] ?? 0o100000;
  const told = Number.parseInt(permissions.replace(/[-ST]/g, '0').replace(/[^0]/g, '1'), 2);
  return { ...attributes, mode: type | (attributes.mode ?? told) };
}
