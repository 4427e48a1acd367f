import { randomUUID } from 'node:crypto';
import { isIP } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { AwsV4Signer } from 'aws4fetch';
import { namedFailure } from '#contract/failure.ts';
import type { S3Sync } from '#contract/ssh/sync-config.ts';
import {
  type CloudFile,
  dataFile,
  inAddress,
  isExpected,
  largestFile,
  type Place,
  pathParts,
  refusal,
  versionConflict,
} from './place.ts';
import { readWebAddress, textOf } from './web-address.ts';
import type { WebAnswer, WebClient, WebLimits } from './web-client.ts';

/** After that, whoever has the turn counts as gone. He himself gives up a little sooner: at 10 kB a second it is enough. */
const turnMs = (size: number): number => 60_000 + size / 10;
const marginMs = 20_000;
/** Others' turns that one waits for. */
const mostTurns = 3;
const mostTroubles = 10;
const defaultRegion = 'us-east-1';

/** Some services take `If-Match` and ignore it. A probe finds out before the first upload; there, turns are taken. */
export function createS3Place(settings: S3Sync, client: WebClient): Place {
  const { accessKeyId, secretAccessKey } = settings;
  const region = settings.region.trim() || defaultRegion;
  const bucket = bucketAddress(settings, region);
  const folder = pathParts(settings.dir);
  const lead = folder.length > 0 && settings.dir.trim().startsWith('/') ? '/' : '';
  const key = (name: string) => lead + inAddress([...folder, ...pathParts(name)]);
  let comparesItself: Promise<boolean> | null = null;
  /** How far the service's clock is ahead, in milliseconds: it refuses what another time was signed with. */
  let ahead = 0;

  async function send(
    method: string,
    path: string,
    headers: Record<string, string> = {},
    body?: Buffer,
    limits?: WebLimits,
  ): Promise<WebAnswer> {
    const answer = await sendSigned(method, path, headers, body, limits);
    const itsTime = Date.parse(answer.headers.date ?? '');
    if (answer.status !== 403 || !itsTime || !String(answer.body).includes('RequestTimeTooSkewed'))
      return answer;
    ahead = itsTime - Date.now();
    return sendSigned(method, path, headers, body, limits);
  }

  async function sendSigned(
    method: string,
    path: string,
    headers: Record<string, string>,
    body: Buffer | undefined,
    limits: WebLimits | undefined,
  ) {
    const signer = new AwsV4Signer({
      method,
      url: bucket + path,
      headers: { ...headers, ...(body && { 'content-type': 'application/octet-stream' }) },
      accessKeyId: accessKeyId.trim(),
      secretAccessKey,
      service: 's3',
      region,
      datetime: new Date(Date.now() + ahead).toISOString().replace(/[:-]|\.\d{3}/g, ''),
    });
    const signed = await signer.sign();
    return client.send(method, signed.url.href, Object.fromEntries(signed.headers), body, limits);
  }
  const sendTo = (
    method: string,
    name: string,
    headers?: Record<string, string>,
    body?: Buffer,
    limits?: WebLimits,
  ) => send(method, `/${key(name)}`, headers, body, limits);
  const failure = ({ status }: WebAnswer) => refusal(status);

  async function read(name: string, knownMark?: string | null): Promise<CloudFile | 'unchanged' | null> {
    const headers = knownMark ? { 'if-none-match': knownMark } : {};
    const answer = await sendTo('GET', name, headers as Record<string, string>, undefined, {
      largestAnswer: largestFile,
    });
    if (answer.status === 304 && knownMark) return 'unchanged';
    // A missing bucket is a 404, too.
    if (answer.status === 404 && String(answer.body).includes('<Code>NoSuchKey</Code>')) return null;
    if (answer.status !== 200) throw failure(answer);
    return { content: answer.body, mark: answer.headers.etag ?? '' };
  }

  async function probe(): Promise<boolean> {
    const answer = await sendTo('PUT', 'sync.probe', { 'if-match': '"none"' }, Buffer.alloc(0));
    if (answer.status === 412 || answer.status === 404) return true;
    if (answer.status < 300 || answer.status === 501) return false;
    throw failure(answer);
  }

  async function put(content: Buffer, headers: Record<string, string>, limitMs?: number) {
    const answer = await sendTo('PUT', dataFile, headers, content, { limitMs });
    // 409: another conditional upload was under way. 404: the file that should match is gone.
    const lost = headers['if-match'] ? [404, 409, 412] : [409, 412];
    if (lost.includes(answer.status)) throw versionConflict();
    if (answer.status >= 300) throw failure(answer);
    return answer.headers.etag ?? null;
  }

  /**
   * Whoever sees no other sign beside his own may write. Of two that come together, both step back. Resolves to the end
   * of the turn.
   */
  async function takeTurn(sign: string, size: number): Promise<number> {
    const deadline = performance.now() + mostTurns * turnMs(size);
    for (let wait = 50, troubles = 0; ; wait = Math.min(wait * 2, 2000)) {
      const end = performance.now() + turnMs(size) - marginMs;
      const placed = await sendTo('PUT', sign, {}, Buffer.alloc(0));
      const signs = placed.status < 300 ? await listSigns() : placed;
      if (signs.status >= 300) {
        // Some services stumble over files that come and go while they list them.
        if (signs.status < 500 || ++troubles === mostTroubles) throw failure(signs);
      } else if (isAlone(signs, sign, turnMs(size))) return end;
      await sendTo('DELETE', sign);
      if (performance.now() > deadline) throw namedFailure('sync_place_slow');
      await sleep(wait * Math.random());
    }
  }

  function listSigns(): Promise<WebAnswer> {
    const signs = inAddress([decodeURIComponent(key('sync.turns'))]);
    // Asked of the bucket itself: with a slash before the "?" some services refuse the signature.
    return send('GET', `?list-type=2&prefix=${signs}%2F`);
  }

  return {
    read,
    async replaceData(content, expectedMark) {
      comparesItself ??= probe();
      const comparing = await comparesItself.catch((error) => {
        comparesItself = null;
        throw error;
      });
      if (comparing)
        return put(content, expectedMark ? { 'if-match': expectedMark } : { 'if-none-match': '*' });
      const sign = `sync.turns/${randomUUID()}`;
      try {
        const end = await takeTurn(sign, content.length);
        if (!isExpected(await read(dataFile, expectedMark), expectedMark)) throw versionConflict();
        return await put(content, {}, Math.max(1, end - performance.now()));
      } finally {
        await sendTo('DELETE', sign).catch(() => {}); // it gets stale
      }
    },
    async write(name, content) {
      const answer = await sendTo('PUT', name, {}, content);
      if (answer.status >= 300) throw failure(answer);
    },
    close: client.close,
  };
}

function isAlone({ headers, body }: WebAnswer, sign: string, staleAfterMs: number): boolean {
  const now = Date.parse(headers.date ?? '') || Date.now();
  const fieldOf = (name: string, entry: string) => entry.split(`<${name}>`)[1]?.split('<')[0] ?? '';
  const [, ...entries] = String(body).split('<Contents>');
  return entries
    .filter((entry) => !fieldOf('Key', entry).endsWith(sign))
    .every((entry) => now - Date.parse(fieldOf('LastModified', entry)) > staleAfterMs);
}

function bucketAddress({ endpoint, bucket, usePathStyle }: S3Sync, region: string): string {
  const name = encodeURIComponent(bucket.trim());
  const text = endpoint.trim() || `https://s3.${region}.amazonaws.com`;
  // Many services show it as a bare host name.
  const url = readWebAddress(text.includes('://') ? text : `https://${text}`);
  // Neither an address in numbers nor a plain name such as "nas" takes another name in front of it.
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (usePathStyle || isIP(host) || !host.includes('.')) return `${textOf(url)}/${name}`;
  return textOf(url).replace('://', `://${name}.`);
}
