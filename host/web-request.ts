import { subscribe } from 'node:diagnostics_channel';
import type { Socket } from 'node:net';
import tls from 'node:tls';
import type { Dispatcher } from 'undici';
import { openWebConnection } from '#modules/velmora-ssh/connection/web-connection.ts';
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

let connections: Promise<Dispatcher> | undefined;

/** Those that `fetch` would make of its own can hold up the host: see `encrypt`. */
async function openConnections(): Promise<Dispatcher> {
  const { Agent } = await import('undici');
  return new Agent({
    // Requests are rare here: a server would close a kept connection just as the next one begins.
    pipelining: 0,
    connect: ({ protocol, hostname, port }, done) => {
      const isSecure = protocol === 'https:';
      openWebConnection({ host: hostname, port: Number(port) || (isSecure ? 443 : 80) }, isSecure).then(
        (stream) => done(null, stream as Socket),
        (error) => done(error, null),
      );
    },
  });
}

/** `fetch` with failures that tell the reason and never show an address, which may hold a login. */
export async function webRequest(url: string, init: RequestInit): Promise<Response> {
  const address = URL.parse(url);
  if (!address || !/^https?:$/.test(address.protocol) || address.username || address.password)
    throw failure('ERR_INVALID_URL', 'This is not the address of a web server.');
  try {
    connections ??= openConnections();
    return await fetch(address, { ...init, dispatcher: await connections } as RequestInit);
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
