import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { mediaTypeOf } from '#modules/velmora-files/media-type.ts';
import { commonHeaders } from './common-headers.ts';

const compress = promisify(gzip);
const compressible = /^text\/|javascript|json|svg|wasm/;

/** The built page, as the host finds it when it starts: an open page may load the rest after an update has replaced it. */
export class PageFiles {
  /** By path. */
  readonly contents: Promise<ReadonlyMap<string, Buffer>>;
  /** For a link through a slow tunnel. */
  private readonly gzipped = new Map<string, Promise<Buffer>>();

  constructor(folder: string) {
    this.contents = readFolder(folder);
  }

  /** False when there is no such file. */
  async send(path: string, request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const plain = (await this.contents).get(path);
    if (!plain) return false;
    const type = mediaTypeOf(path);
    const isGzipped = compressible.test(type) && request.headers['accept-encoding']?.includes('gzip');
    const content = isGzipped ? await this.compress(path, plain) : plain;
    const tag = `"${digestOf(plain)}"`;
    const answer = {
      ...commonHeaders,
      etag: tag,
      // The build names these after their content.
      'cache-control': path.startsWith('/assets/') ? 'private, max-age=31536000, immutable' : 'no-cache',
      vary: 'accept-encoding',
    };
    if (request.headers['if-none-match'] === tag) {
      response.writeHead(304, answer).end();
      return true;
    }
    response.writeHead(200, {
      ...answer,
      'content-type': type.startsWith('text/')
        ? `${type}; charset=utf-8`
        : type || 'application/octet-stream',
      'content-length': content.length,
      ...(isGzipped && { 'content-encoding': 'gzip' }),
    });
    response.end(request.method === 'HEAD' ? undefined : content);
    return true;
  }

  private compress(path: string, plain: Buffer): Promise<Buffer> {
    const compressed = this.gzipped.get(path) ?? compress(plain);
    this.gzipped.set(path, compressed);
    return compressed;
  }
}

/** As a page names it for what it loads. */
export const digestOf = (content: Buffer): string =>
  `sha256-${createHash('sha256').update(content).digest('base64')}`;

/** Empty when the page has not been built. */
async function readFolder(folder: string): Promise<ReadonlyMap<string, Buffer>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  const read = files.map(
    async (file) => [file.slice(folder.length).replaceAll('\\', '/'), await readFile(file)] as const,
  );
  return new Map(await Promise.all(read));
}
