import { subscribe } from 'node:diagnostics_channel';
import tls from 'node:tls';
import { failure } from './database/failure.ts';

// For all connections of the host. With "DHE", a server chooses the numbers: the whole process stands still for a second.
tls.DEFAULT_CIPHERS += ':!DHE';

const mostHints = 100;
const hints = new WeakMap<object, number>();

// Before its answer, a server may send any number of hints (103). `fetch` reads them all, and tells only this channel.
subscribe('undici:request:headers', (message) => {
  const { request, response } = message as {
    request: { abort(reason: Error): void };
    response: { statusCode: number };
  };
  if (response.statusCode >= 200) return;
  const count = (hints.get(request) ?? 0) + 1;
  hints.set(request, count);
  if (count > mostHints) request.abort(new Error('The server does not come to its answer.'));
});

/** `fetch` with failures that tell the reason and never show an address, which may hold a login. */
export async function webRequest(url: string, init: RequestInit): Promise<Response> {
  const address = URL.canParse(url) ? new URL(url) : null;
  if (!address || !/^https?:$/.test(address.protocol) || address.username || address.password)
    throw failure('ERR_INVALID_URL', 'This is not the address of a web server.');
  try {
    return await fetch(address, init);
  } catch (error) {
    throw explainWebFailure(error);
  }
}

/** What `fetch` throws only says "fetch failed"; the reason is its cause. */
export function explainWebFailure(error: unknown): unknown {
  const { cause } = error as { cause?: NodeJS.ErrnoException };
  if (!(error instanceof TypeError) || !cause) return error;
  const code = cause.code ?? 'ECONNRESET';
  return failure(code, cause.message || `The server can't be reached (${code}).`, cause);
}
