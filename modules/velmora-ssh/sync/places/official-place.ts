import type { OfficialSyncSession } from '#contract/ssh/sync-config.ts';
import {
  dataFile,
  inAddress,
  largestFile,
  type Place,
  pathParts,
  refusal,
  versionConflict,
} from './place.ts';
import { readWebAddress, textOf } from './web-address.ts';
import type { WebClient } from './web-client.ts';

/**
 * Velmora's own sync service. A file is an address, `/v1/objects/NAME` below the session's:
 *
 *     GET     200 with the content and an ETag; 304 for a matching If-None-Match; 204 when there is none
 *     PUT     204 with the new ETag; 412 when If-Match or "If-None-Match: *" does not hold
 *
 * Every request carries `Authorization: Bearer TOKEN`. "None" is no 404, because a wrong address or a gateway that is out
 * of order answers that, too.
 */
export function createOfficialPlace(session: OfficialSyncSession, client: WebClient): Place {
  const root = `${textOf(readWebAddress(session.baseURL))}/v1/objects/`;
  const send = (method: string, name: string, headers: Record<string, string>, body?: Buffer) => {
    // The token is another one with every call.
    const authorization = `Bearer ${session.accessToken}`;
    return client.send(method, root + inAddress(pathParts(name)), { ...headers, authorization }, body, {
      largestAnswer: largestFile,
    });
  };

  return {
    async read(name, knownMark) {
      const answer = await send('GET', name, knownMark ? { 'if-none-match': knownMark } : {});
      if (answer.status === 304 && knownMark) return 'unchanged';
      if (answer.status === 204) return null;
      if (answer.status !== 200) throw refusal(answer.status);
      return { content: answer.body, mark: answer.headers.etag ?? '' };
    },
    async replaceData(content, expectedMark) {
      const condition = expectedMark ? { 'if-match': expectedMark } : { 'if-none-match': '*' };
      const answer = await send('PUT', dataFile, condition as Record<string, string>, content);
      if (answer.status === 412) throw versionConflict();
      if (answer.status !== 204) throw refusal(answer.status);
      return answer.headers.etag ?? null;
    },
    async write(name, content) {
      const answer = await send('PUT', name, {}, content);
      if (answer.status !== 204) throw refusal(answer.status);
    },
    close: client.close,
  };
}
