import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { mediaTypeOf } from '#modules/velmora-files/media-type.ts';
import { commonHeaders } from './common-headers.ts';

/** Shown as what they are; anything else is offered for saving. */
const shownTypes = /^(image|font|audio|video)\//;

/** These files come from servers and strangers: whatever they hold, it can't run, nor reach the app. */
const policy = "sandbox; default-src 'none'; img-src data:; style-src 'unsafe-inline'";

/** False when there is no such file. */
export async function sendAppFile(
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<boolean> {
  const facts = await stat(path).catch(() => null);
  if (!facts?.isFile()) return false;
  const name = basename(path);
  const type = mediaTypeOf(name);
  const tag = `"${facts.mtimeMs.toString(36)}-${facts.size.toString(36)}"`;
  const { range = '', 'if-range': version, 'if-none-match': known } = request.headers;
  const isKnown = known === tag;
  // A browser whose line broke goes on behind what it has.
  const left = version === tag ? Number(/^bytes=(\d+)-/.exec(range)?.[1] ?? 0) : 0;
  const start = left < facts.size ? left : 0;
  response.writeHead(isKnown ? 304 : start ? 206 : 200, {
    ...commonHeaders,
    'content-security-policy': policy,
    'cache-control': 'private, no-cache',
    etag: tag,
    'content-type': shownTypes.test(type) ? type : 'application/octet-stream',
    'content-disposition': `${shownTypes.test(type) ? 'inline' : 'attachment'}; filename*=UTF-8''${encodeName(name)}`,
    'accept-ranges': 'bytes',
    ...(start && { 'content-range': `bytes ${start}-${facts.size - 1}/${facts.size}` }),
    ...(!isKnown && { 'content-length': facts.size - start }),
  });
  if (isKnown || request.method === 'HEAD' || !facts.size) response.end();
  // A file that grows meanwhile must not break the announced length.
  else await pipeline(createReadStream(path, { start, end: facts.size - 1 }), response);
  return true;
}

const encodeName = (name: string): string =>
  encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
