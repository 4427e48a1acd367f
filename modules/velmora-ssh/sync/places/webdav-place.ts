import { setTimeout as sleep } from 'node:timers/promises';
import type { WebDAVSync } from '#contract/ssh/sync-config.ts';
import {
  type CloudFile,
  dataFile,
  digestOf,
  inAddress,
  isDigest,
  isExpected,
  largestFile,
  type Place,
  pathParts,
  refusal,
  versionConflict,
} from './place.ts';
import { readWebAddress, textOf } from './web-address.ts';
import type { WebAnswer, WebClient, WebLimits } from './web-client.ts';

/**
 * A device that broke off leaves its lock behind, and all others wait for its end. It lasts a little longer than the upload
 * may take, at 10 kB a second.
 */
const lockSeconds = (size: number): number => 30 + Math.ceil(size / 10_000);
const marginSeconds = 10;
const lockRequest =
  '<?xml version="1.0" encoding="utf-8"?><lockinfo xmlns="DAV:"><lockscope><exclusive/></lockscope>' +
  '<locktype><write/></locktype><owner>Velmora</owner></lockinfo>';
const tagRequest =
  '<?xml version="1.0" encoding="utf-8"?><propfind xmlns="DAV:"><prop><getetag/></prop></propfind>';

/** `If-Match` alone lets two uploads through that arrive together: the lock decides. */
export function createWebDAVPlace({ url, dir, username, password }: WebDAVSync, client: WebClient): Place {
  const root = textOf(readWebAddress(url));
  const folder = pathParts(dir);
  const address = (...parts: string[]) => `${root}/${inAddress(parts)}`;
  const file = address(...folder, dataFile);
  const authorization = `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;

  const send = (
    method: string,
    to: string,
    headers: Record<string, string> = {},
    body?: Buffer | string,
    limits?: WebLimits,
  ) => client.send(method, to, { ...headers, ...(username && { authorization }) }, body, limits);
  const failure = ({ status }: WebAnswer) => refusal(status);

  async function read(name: string, knownMark?: string | null): Promise<CloudFile | 'unchanged' | null> {
    const to = address(...folder, ...pathParts(name));
    const limits = { largestAnswer: largestFile };
    const hasTag = knownMark && !isDigest(knownMark);
    const answer = await send('GET', to, hasTag ? { 'if-none-match': knownMark } : {}, '', limits);
    if (answer.status === 304 && hasTag) return 'unchanged';
    if (answer.status === 404) {
      // A wrong address gives that, too: only a folder that speaks WebDAV can be empty.
      const above = await send('PROPFIND', `${root}/`, { depth: '0' });
      if (above.status === 207) return null;
      throw failure(above.status < 300 ? answer : above);
    }
    if (answer.status !== 200) throw failure(answer);
    // Some servers make an empty file when a missing one is locked.
    if (!answer.body.length) return null;
    const mark = strong(answer.headers.etag) ?? digestOf(answer.body);
    return mark === knownMark ? 'unchanged' : { content: answer.body, mark };
  }

  /** Servers have several answers for "it exists". Whether it does shows with the next request. */
  async function makeFolders(parts: string[]): Promise<void> {
    for (let depth = 1; depth <= parts.length; depth++)
      await send('MKCOL', address(...parts.slice(0, depth)));
  }

  /** Null where the server has no locks. */
  async function lock(seconds: number): Promise<string | null> {
    const headers = { timeout: `Second-${seconds}`, depth: '0', 'content-type': 'application/xml' };
    const deadline = performance.now() + 2 * seconds * 1000;
    for (let wait = 20; ; wait = Math.min(wait * 2, 1000)) {
      const answer = await send('LOCK', file, headers, lockRequest);
      if (answer.status < 300) return String(answer.headers['lock-token'] ?? '') || null;
      if (answer.status === 405 || answer.status === 501) return null;
      if (answer.status !== 423 || performance.now() > deadline) throw failure(answer);
      await sleep(wait * (0.5 + Math.random()));
    }
  }

  async function readMark(): Promise<string | null> {
    const headers = { depth: '0', 'content-type': 'application/xml' };
    const answer = await send('PROPFIND', file, headers, tagRequest);
    const tag = /<(?:\w+:)?getetag[^<>]*>([^<]+)</.exec(String(answer.body))?.[1];
    return strong(tag?.replaceAll('&quot;', '"').replaceAll('&#34;', '"'));
  }

  /** What a new file has to be compared by: an empty one may stand in its place. */
  async function readVacancy(): Promise<Record<string, string>> {
    const answer = await send('GET', file);
    if (answer.status !== 200 || answer.body.length > 0) return { 'if-none-match': '*' };
    const tag = strong(answer.headers.etag);
    return tag ? { 'if-match': tag } : {};
  }

  return {
    read,
    async replaceData(content, expectedMark) {
      if (!expectedMark) await makeFolders(folder);
      const seconds = lockSeconds(content.length);
      const token = await lock(seconds);
      const began = performance.now();
      try {
        const now = await read(dataFile, expectedMark);
        if (!isExpected(now, expectedMark)) throw versionConflict();
        const condition = async () => {
          if (!expectedMark) return readVacancy();
          return isDigest(expectedMark) ? {} : { 'if-match': expectedMark };
        };
        const headers = token ? { if: `(${token})` } : await condition();
        const left = (seconds - marginSeconds) * 1000 - (performance.now() - began);
        const answer = await send('PUT', file, headers as Record<string, string>, content, {
          limitMs: left,
        });
        if (answer.status === 412) throw versionConflict();
        if (answer.status >= 300) throw failure(answer);
        return token ? await readMark().catch(() => null) : null;
      } finally {
        if (token) await send('UNLOCK', file, { 'lock-token': token }).catch(() => {}); // it expires
      }
    },
    async write(name, content) {
      const parts = [...folder, ...pathParts(name)];
      let answer = await send('PUT', address(...parts), {}, content);
      if (answer.status === 409 || answer.status === 404) {
        await makeFolders(parts.slice(0, -1));
        answer = await send('PUT', address(...parts), {}, content);
      }
      if (answer.status >= 300) throw failure(answer);
    },
    close: client.close,
  };
}

/** Apache calls a tag weak while the file is younger than a second; the tag itself stays. */
const strong = (tag: string | undefined): string | null => tag?.replace(/^W\//, '') ?? null;
