import { failure } from './database/failure.ts';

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
