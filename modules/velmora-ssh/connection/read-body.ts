import { Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { collectPieces } from '#modules/velmora-ssh/collect-pieces.ts';
import { plainFailure } from './connect-failure.ts';

/** All that an HTTP server answers, up to a limit. What is packed counts as it is unpacked. */
export async function readBody(response: AsyncIterable<Uint8Array>, limit: number): Promise<Buffer> {
  const pieces = collectPieces(limit);
  const tooLong = plainFailure('The answer of the server is too long.');
  // Not "for await", which joins pieces before it hands them out: a million of them would count as a few.
  const sink = new Writable({ write: (piece, _, done) => done(pieces.add(piece) ? null : tooLong) });
  try {
    await pipeline(response, sink);
  } catch (error) {
    if (error === tooLong) throw error;
    // Node's own word for it is "aborted", as if the user had given up.
    throw plainFailure('The server broke off its answer (ECONNRESET).', { code: 'ECONNRESET' });
  }
  return pieces.join();
}
