/** Choices that are the same for the same seed. */
export interface Random {
  /** From 0 to below `limit`. */
  number(limit: number): number;
  chance(part: number): boolean;
  pick<Item>(items: readonly Item[]): Item;
  bytes(length: number): Buffer;
}

export function createRandom(seed: number): Random {
  let state = seed >>> 0;
  // Mulberry32: neighbouring seeds give unlike choices.
  const next = () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const random: Random = {
    number: (limit) => Math.floor(next() * limit),
    chance: (part) => next() < part,
    pick: (items) => items[random.number(items.length)] as (typeof items)[number],
    bytes: (length) => Buffer.from(Array.from({ length }, () => random.number(256))),
  };
  return random;
}

/** The same bytes with a few of the changes that break readers: odd lengths, missing ends, strange numbers. */
export function damage(bytes: Buffer, random: Random): Buffer {
  const damaged = Buffer.from(bytes);
  const place = random.number(damaged.length);
  switch (random.number(6)) {
    case 0:
      if (damaged.length) damaged[place] = random.number(256);
      return damaged;
    case 1:
      if (damaged.length >= 4) {
        const number = random.pick([0, 1, 255, 0x7fffffff, 0x80000000, 0xfffffffe, 0xffffffff]);
        damaged.writeUInt32BE(number, random.number(damaged.length - 3));
      }
      return damaged;
    case 2:
      return damaged.subarray(0, place);
    case 3:
      return Buffer.concat([damaged, random.bytes(random.number(64))]);
    case 4:
      return Buffer.concat([damaged.subarray(0, place), damaged]);
    default:
      return random.bytes(1 + random.number(200));
  }
}
