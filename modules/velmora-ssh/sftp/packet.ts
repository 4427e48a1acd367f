import { namedFailure } from '#contract/failure.ts';
/** A number is sent in 4 bytes, a bigint in 8, and bytes behind their length. */
export type Field = number | bigint | Buffer;

export function encodePacket(type: number, fields: Field[]): Buffer {
  const sizes = fields.map((field) => {
    if (typeof field === 'number') return 4;
    return typeof field === 'bigint' ? 8 : 4 + field.length;
  });
  const size = sizes.reduce((sum, each) => sum + each, 1);
  const packet = Buffer.allocUnsafe(4 + size);
  packet.writeUInt32BE(size, 0);
  packet[4] = type;
  let at = 5;
  for (const field of fields) {
    if (typeof field === 'number') at = packet.writeUInt32BE(field, at);
    else if (typeof field === 'bigint') at = packet.writeBigUInt64BE(field, at);
    else at = packet.writeUInt32BE(field.length, at) + field.copy(packet, at + 4);
  }
  return packet;
}

export const damagedAnswer = 'The server sent a damaged answer.';

/** Reads a packet field by field. */
export interface Fields {
  byte(): number;
  uint32(): number;
  uint64(): number;
  bytes(): Buffer;
  isAtEnd(): boolean;
}

export function readFields(packet: Buffer): Fields {
  let at = 0;
  const skip = (size: number) => {
    at += size;
    if (at > packet.length) throw new RangeError(damagedAnswer);
    return at - size;
  };
  return {
    byte: () => packet.readUInt8(skip(1)),
    uint32: () => packet.readUInt32BE(skip(4)),
    uint64: () => Number(packet.readBigUInt64BE(skip(8))),
    bytes() {
      const size = packet.readUInt32BE(skip(4));
      const start = skip(size);
      return packet.subarray(start, at);
    },
    isAtEnd: () => at >= packet.length,
  };
}

/** Puts the packets of a stream together. Throws on what can't be one. */
export function createPacketReader(take: (packet: Buffer) => void): (piece: Buffer) => void {
  let part = Buffer.allocUnsafe(4);
  let filled = 0;
  let isLength = true;
  return (piece) => {
    for (let at = 0; at < piece.length; ) {
      const count = piece.copy(part, filled, at);
      at += count;
      filled += count;
      if (filled < part.length) return;
      const whole = part;
      const size = isLength ? whole.readUInt32BE() : 4;
      // A greeting that the login shell prints reads as a length beyond all sense.
      if (size < 1 || size > largestPacket) {
        throw namedFailure('shell_greets_files');
      }
      part = Buffer.allocUnsafe(size);
      filled = 0;
      isLength = !isLength;
      if (isLength) take(whole);
    }
  };
}

const largestPacket = 1024 * 1024;
