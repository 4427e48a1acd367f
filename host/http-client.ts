import type { HTTPClient } from '#contract/platform/web.ts';
import { failure } from './database/failure.ts';
import { explainWebFailure, webRequest } from './web-request.ts';

export const httpClient: HTTPClient = {
  async request({ method, url, headers, body, timeoutMs, redirect }, signal) {
    const timeUp = AbortSignal.timeout(timeoutMs);
    try {
      const answer = await webRequest(url, {
        method,
        redirect,
        signal: signal ? AbortSignal.any([signal, timeUp]) : timeUp,
        ...(headers && { headers }),
        ...(body !== undefined && { body }),
      });
      return {
        status: answer.status,
        headers: Object.fromEntries(answer.headers),
        body: await answer.text(),
      };
    } catch (error) {
      // The system's own words for it would read as if the user had cancelled.
      if (timeUp.aborted && !signal?.aborted)
        throw failure('ETIMEDOUT', 'The server did not answer in time (timeout).');
      throw explainWebFailure(error);
    }
  },
};
