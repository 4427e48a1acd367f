import type { Socket } from 'node:net';
import { Duplex, Readable } from 'node:stream';
import { setImmediate as othersTurn } from 'node:timers/promises';

/** Bytes that are decrypted without a look at the clock. */
const piece = 8192;
/** In milliseconds. */
const longestTurn = 5;

/**
 * For TLS over a connection to a stranger. Node decrypts up to 2 MB at once, and of new keys, which a server may send
 * without an end, that takes a second.
 */
export const readInTurns = (socket: Socket): Duplex =>
  Duplex.from({
    readable: Readable.from(piecesOf(socket), { objectMode: false, highWaterMark: 1 }),
    writable: socket,
  });

async function* piecesOf(socket: Socket): AsyncGenerator<Buffer> {
  let began = performance.now();
  for await (const bytes of socket as AsyncIterable<Buffer>)
    for (let at = 0; at < bytes.length; at += piece) {
      yield bytes.subarray(at, at + piece);
      if (performance.now() - began < longestTurn) continue;
      await othersTurn();
      began = performance.now();
    }
}
