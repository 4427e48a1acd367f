export interface Pieces {
  /** False when it no longer fits. */
  add(piece: Uint8Array): boolean;
  join(): Buffer;
}

/** Collects what a server sends bit by bit, up to a number of bytes. */
export function collectPieces(limit: number): Pieces {
  // Each takes time and memory beside its content, and a server may send single characters.
  const mostPieces = 20_000 + limit / 1000;
  const pieces: Uint8Array[] = [];
  let size = 0;
  return {
    add(piece) {
      size += piece.length;
      if (size > limit || pieces.length > mostPieces) return false;
      pieces.push(piece);
      return true;
    },
    join: () => Buffer.concat(pieces),
  };
}
