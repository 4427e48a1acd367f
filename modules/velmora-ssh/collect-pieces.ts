/** What each piece takes beside its content: a server may send single characters. */
export const sizeOfPiece = 100;

export interface Pieces {
  /** False when it no longer fits. */
  add(piece: Uint8Array): boolean;
  join(): Buffer;
}

/** Collects what a server sends bit by bit, up to a number of bytes. */
export function collectPieces(limit: number): Pieces {
  const pieces: Uint8Array[] = [];
  let size = 0;
  return {
    add(piece) {
      size += piece.length;
      if (size > limit || pieces.length * sizeOfPiece > limit) return false;
      pieces.push(piece);
      return true;
    },
    join: () => Buffer.concat(pieces),
  };
}
