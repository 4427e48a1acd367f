import type { ClientRequest } from 'node:http';
import { createFailure } from '#contract/failure.ts';

const mostHints = 100;

/** An HTTP server may send hints (103) without an end before its answer, and whatever it likes after it. */
export function limitAnswer(request: ClientRequest): void {
  let hints = 0;
  request.on('information', () => {
    if (++hints > mostHints)
      request.destroy(
        createFailure('The server does not come to its answer.', { code: 'server_misbehaves' }),
      );
  });
  // Without this, Node closes the connection, and nobody who waits for the answer hears of it.
  request.on('upgrade', (_, socket) => {
    socket.destroy();
    request.emit(
      'error',
      createFailure('The server answers in a way that nobody has asked for.', { code: 'server_misbehaves' }),
    );
  });
  // Node waits until the server has taken the whole request. A connection that is kept for the next one stays.
  request.on('response', (response) => response.on('close', () => request.destroy()));
}
