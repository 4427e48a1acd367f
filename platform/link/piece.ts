import { pieceHeaderSize, type pieceKind } from '#contract/link.ts';

export interface Piece {
  kind: (typeof pieceKind)[keyof typeof pieceKind];
  number: number;
  /** Number of its message's first piece. */
  first: number;
  content: Uint8Array;
}

export function writePiece({ kind, number, first, content }: Piece): Uint8Array<ArrayBuffer> {
  const piece = new Uint8Array(pieceHeaderSize + content.length);
  const header = new DataView(piece.buffer);
  header.setUint8(0, kind);
  header.setUint32(1, number);
  header.setUint32(5, first);
  piece.set(content, pieceHeaderSize);
  return piece;
}

/** Its content is a copy, so that it doesn't keep the whole buffer of the socket. */
export function readPiece(piece: Uint8Array): Piece {
  const header = new DataView(piece.buffer, piece.byteOffset, pieceHeaderSize);
  return {
    kind: header.getUint8(0) as Piece['kind'],
    number: header.getUint32(1),
    first: header.getUint32(5),
    // `slice` would not copy a Buffer.
    content: new Uint8Array(piece.subarray(pieceHeaderSize)),
  };
}

export function joinContents(contents: Uint8Array[]): Uint8Array {
  if (contents.length === 1 && contents[0]) return contents[0];
  const joined = new Uint8Array(contents.reduce((size, { length }) => size + length, 0));
  let offset = 0;
  for (const content of contents) {
    joined.set(content, offset);
    offset += content.length;
  }
  return joined;
}
