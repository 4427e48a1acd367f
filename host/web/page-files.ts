import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join, normalize } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { mediaTypeOf } from '#modules/velmora-files/media-type.ts';
import { commonHeaders } from './common-headers.ts';

interface PageFile {
  /** Changes with every build that changes the file. */
  tag: string;
  content: Buffer;
  /** For a link through a slow tunnel. Null where it gains nothing. */
  gzipped: Buffer | null;
}

const compress = promisify(gzip);
const compressible = /^text\/|javascript|json|svg|wasm/;

/** The built page. Each file is read once for every build. */
export class PageFiles {
  private readonly folder: string;
  private readonly files = new Map<string, PageFile>();

  constructor(folder: string) {
    this.folder = folder;
  }

  /** False when there is no such file. */
  async send(path: string, request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    const file = await this.read(path);
    if (!file) return false;
    const type = mediaTypeOf(path);
    const gzipped = request.headers['accept-encoding']?.includes('gzip') ? file.gzipped : null;
    const answer = {
      ...commonHeaders,
      etag: file.tag,
      // The build names these after their content.
      'cache-control': path.startsWith('/assets/') ? 'private, max-age=31536000, immutable' : 'no-cache',
      vary: 'accept-encoding',
    };
    if (request.headers['if-none-match'] === file.tag) {
      response.writeHead(304, answer).end();
      return true;
    }
    const content = gzipped ?? file.content;
    response.writeHead(200, {
      ...answer,
      'content-type': type.startsWith('text/')
        ? `${type}; charset=utf-8`
        : type || 'application/octet-stream',
      'content-length': content.length,
      ...(gzipped && { 'content-encoding': 'gzip' }),
    });
    response.end(request.method === 'HEAD' ? undefined : content);
    return true;
  }

  async read(path: string): Promise<PageFile | null> {
    // Normal form leads nowhere above the root that it begins with.
    const place = join(this.folder, normalize(path));
    const facts = await stat(place).catch(() => null);
    if (!facts?.isFile()) {
      this.files.delete(place);
      return null;
    }
    const tag = `"${facts.mtimeMs.toString(36)}-${facts.size.toString(36)}"`;
    const known = this.files.get(place);
    if (known?.tag === tag) return known;
    const content = await readFile(place);
    const gzipped = compressible.test(mediaTypeOf(path)) ? await compress(content) : null;
    const file = { tag, content, gzipped };
    this.files.set(place, file);
    return file;
  }
}
