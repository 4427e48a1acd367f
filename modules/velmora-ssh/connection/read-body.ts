import { Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { namedFailure } from '#contract/failure.ts';
import { collectPieces, type Pieces } from '#modules/velmora-ssh/collect-pieces.ts';
import { plainFailure } from './connect-failure.ts';

/** All that an HTTP server answers, up to a limit. What is packed counts as it is unpacked. */
export async function readBody(response: AsyncIterable<Uint8Array>, limit: number): Promise<Buffer> {
  const { pieces, isWhole } = await collect(response, limit);
  if (!isWhole) throw namedFailure('answer_too_long');
  return pieces.join();
}

/** The same where the beginning of a long answer is worth something. */
export async function readStart(response: AsyncIterable<Uint8Array>, limit: number): Promise<Buffer> {
  return (await collect(response, limit)).pieces.join();
}

async function collect(
  response: AsyncIterable<Uint8Array>,
  limit: number,
): Promise<{ pieces: Pieces; isWhole: boolean }> {
  const pieces = collectPieces(limit);
  const full = new Error('There is more than fits.');
  // Not "for await", which joins pieces before it hands them out: a million of them would count as a few.
  const sink = new Writable({ write: (piece, _, done) => done(pieces.add(piece) ? null : full) });
  try {
    await pipeline(response, sink);
    return { pieces, isWhole: true };
  } catch (error) {
    if (error === full) return { pieces, isWhole: false };
    // Node's own word for it is "aborted", as if the user had given up.
    throw plainFailure('The server broke off its answer (ECONNRESET).', { code: 'ECONNRESET' });
  }
}
