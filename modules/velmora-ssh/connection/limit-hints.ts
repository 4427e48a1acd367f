import type { ClientRequest } from 'node:http';
import { plainFailure } from './connect-failure.ts';

const most = 100;

/** Before its answer, an HTTP server may send any number of hints (103) and other signs of life. */
export function limitHints(request: ClientRequest): void {
  let hints = 0;
  request.on('information', () => {
    if (++hints > most) request.destroy(plainFailure('The server does not come to its answer.'));
  });
}
