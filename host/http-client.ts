import { requireModestJSON } from '#contract/foreign-json.ts';
import type { HTTPClient } from '#contract/platform/web.ts';
import { readBody } from '#modules/velmora-ssh/connection/read-body.ts';
import { failure } from './database/failure.ts';
import { explainWebFailure, webRequest } from './web-request.ts';

/** Services tell of accounts and releases, in some kilobytes. */
const usualAnswer = 1024 * 1024;

export const httpClient: HTTPClient = {
  async request({ method, url, headers, body, timeoutMs, redirect, largestAnswer = usualAnswer }, signal) {
    const timeUp = AbortSignal.timeout(timeoutMs);
    try {
      const answer = await webRequest(url, {
        method,
        redirect,
        signal: signal ? AbortSignal.any([signal, timeUp]) : timeUp,
        ...(headers && { headers }),
        ...(body !== undefined && { body }),
      });
      const content = answer.body ? await readBody(answer.body, largestAnswer) : '';
      const text = new TextDecoder().decode(Buffer.from(content));
      // Nearly all who ask parse it next.
      requireModestJSON(text);
      return { status: answer.status, headers: Object.fromEntries(answer.headers), body: text };
    } catch (error) {
      // The system's own words for it would read as if the user had cancelled.
      if (timeUp.aborted && !signal?.aborted)
        throw failure('ETIMEDOUT', 'The server did not answer in time (timeout).');
      signal?.throwIfAborted();
      throw explainWebFailure(error);
    }
  },
};
