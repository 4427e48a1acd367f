import type { IncomingMessage } from 'node:http';
import { plainFailure } from './connect-failure.ts';

/** All that an HTTP server answers, up to a limit. */
export async function readBody(response: IncomingMessage, limit: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of response) {
      size += chunk.length;
      if (size > limit) break;
      chunks.push(chunk);
    }
  } catch {
    // Node's own word for it is "aborted", as if the user had given up.
    throw plainFailure('The server broke off its answer (ECONNRESET).', { code: 'ECONNRESET' });
  }
  if (size > limit) throw plainFailure('The answer of the server is too long.');
  return Buffer.concat(chunks);
}
