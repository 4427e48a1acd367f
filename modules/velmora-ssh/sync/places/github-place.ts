import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { failureWords, namedFailure } from '#contract/failure.ts';
import { recordAsJSON } from '#contract/long-json.ts';
import type { GitHubSync } from '#contract/ssh/sync-config.ts';
import {
  type CloudFile,
  commitPatienceMs,
  dataFile,
  inAddress,
  isExpected,
  largestFile,
  type Place,
  pathParts,
  refusal,
  versionConflict,
} from './place.ts';
import { readWebAddress } from './web-address.ts';
import type { WebAnswer, WebClient, WebLimits } from './web-client.ts';

/** GitHub lists up to a thousand files, with five addresses each. */
const longestList = 4 * 1024 * 1024;

/** Marks are git's names of the files. */
export function createGitHubPlace(settings: GitHubSync, client: WebClient): Place {
  const contents = contentsAddress(settings.repository);
  const branch = settings.branch.trim();
  const query = branch ? `?ref=${encodeURIComponent(branch)}` : '';
  const address = (name: string) =>
    `${contents}/${inAddress([...pathParts(settings.dir), ...pathParts(name)])}`;
  /** GitHub counts no request that finds nothing new, but asks for a tag of its own. */
  let last: { name: string; etag: string; mark: string } | null = null;

  const send = (
    method: string,
    to: string,
    headers: Record<string, string> = {},
    body?: Buffer | string,
    limits?: WebLimits,
  ) =>
    client.send(
      method,
      to,
      {
        accept: 'application/vnd.github.raw+json',
        authorization: `Bearer ${settings.token.trim()}`,
        'user-agent': 'Velmora',
        'x-github-api-version': '2022-11-28',
        ...headers,
      },
      body,
      limits,
    );

  async function read(name: string, knownMark?: string | null): Promise<CloudFile | 'unchanged' | null> {
    const known = last?.name === name && last.mark === knownMark ? { 'if-none-match': last.etag } : {};
    const answer = await send('GET', address(name) + query, known as Record<string, string>, '', {
      largestAnswer: largestFile,
    });
    if (answer.status === 304) return 'unchanged';
    if (answer.status === 404) {
      // Also the answer for a repository that the token may not see: its list of files tells the two apart.
      const list = await send('GET', `${contents}/${query}`, {}, '', { largestAnswer: longestList });
      if (list.status === 200) return null;
      throw failure(list);
    }
    if (answer.status !== 200) throw failure(answer);
    const mark = nameOf(answer.body);
    if (name === dataFile && answer.headers.etag) last = { name, etag: answer.headers.etag, mark };
    return mark === knownMark ? 'unchanged' : { content: answer.body, mark };
  }

  /** Any other commit gets in the way, also one that leaves this file alone: then the same works in a moment. */
  async function put(name: string, content: Buffer, expectedMark: string | null): Promise<void> {
    const order = {
      message: 'Sync',
      ...(expectedMark && { sha: expectedMark }),
      ...(branch && { branch }),
    };
    const body = Buffer.from(recordAsJSON({ ...order, content: content.toString('base64') }, 'content'));
    const end = performance.now() + commitPatienceMs;
    for (let wait = 100; ; wait = Math.min(wait * 2, 4000)) {
      const answer = await send('PUT', address(name), { 'content-type': 'application/json' }, body);
      if (answer.status < 300) return;
      if (answer.status !== 409 && answer.status !== 422) throw failure(answer);
      if (!isExpected(await read(name, expectedMark), expectedMark)) throw versionConflict();
      if (answer.status === 422 || performance.now() > end) throw failure(answer);
      await sleep(wait * Math.random());
    }
  }

  return {
    read,
    async replaceData(content, expectedMark) {
      await put(dataFile, content, expectedMark);
      return nameOf(content);
    },
    async write(name, content) {
      for (let attempt = 1; ; attempt++) {
        const old = await read(name);
        try {
          return await put(name, content, old && old !== 'unchanged' ? old.mark : null);
        } catch (error) {
          // Another device has written the same picture.
          if ((error as Error).message !== failureWords.syncConflict || attempt === 5) throw error;
        }
      }
    },
    close: client.close,
  };
}

function contentsAddress(repository: string): string {
  const url = readWebAddress(repository);
  const [owner, name, ...rest] = pathParts(url.pathname.replace(/\.git$/, ''));
  if (!owner || !name || rest.length > 0) {
    throw namedFailure('github_address_invalid');
  }
  // A company's own GitHub has the interface on the same host.
  const origin =
    url.hostname.replace(/^www\./, '') === 'github.com' ? 'https://api.github.com' : `${url.origin}/api/v3`;
  return `${origin}/repos/${owner}/${name}/contents`;
}

const nameOf = (content: Buffer): string =>
  createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex');

/** GitHub says 403 for "too many requests", too. */
function failure({ status, headers }: WebAnswer): Error {
  const isTooMany = headers['x-ratelimit-remaining'] === '0' || 'retry-after' in headers;
  return refusal(status === 403 && isTooMany ? 429 : status);
}
