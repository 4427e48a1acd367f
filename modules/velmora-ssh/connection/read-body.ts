import { collectPieces } from '#modules/velmora-ssh/collect-pieces.ts';
import { plainFailure } from './connect-failure.ts';

/** All that an HTTP server answers, up to a limit. What is packed counts as it is unpacked. */
export async function readBody(response: AsyncIterable<Uint8Array>, limit: number): Promise<Buffer> {
  const pieces = collectPieces(limit);
  let fits = true;
  try {
    for await (const piece of response) {
      fits = pieces.add(piece);
      if (!fits) break;
    }
  } catch {
    // Node's own word for it is "aborted", as if the user had given up.
    throw plainFailure('The server broke off its answer (ECONNRESET).', { code: 'ECONNRESET' });
  }
  if (!fits) throw plainFailure('The answer of the server is too long.');
  return pieces.join();
}
