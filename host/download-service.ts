import { createWriteStream } from 'node:fs';
import { mkdir, rm, stat, utimes } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { DownloadService } from '#contract/host-services.ts';
import type { DownloadProgress } from '#contract/platform/files.ts';
import type { FilePlaces } from './files/file-places.ts';
import { explainWebFailure, webRequest } from './web-request.ts';

export interface DownloadsOfPage extends DownloadService {
  cancelAll(): Promise<void>;
}

type Report = (progress: DownloadProgress) => void;

const reportEvery = 100;

export function createDownloadService(
  places: FilePlaces,
  onProgress: (progress: DownloadProgress & { id: string }) => void,
): DownloadsOfPage {
  const running = new Map<string, { stop: AbortController; ended: Promise<unknown> }>();

  const cancel = async (id: string): Promise<void> => {
    const download = running.get(id);
    download?.stop.abort();
    // Whoever cancels may delete the file next.
    await download?.ended;
  };

  return {
    async start(id, url, fileUri, largest) {
      if (running.has(id)) throw new Error('This download is already running.');
      const stop = new AbortController();
      const work = (async () => {
        const path = await places.locate(fileUri);
        await download(url, path, largest, stop.signal, (progress) => onProgress({ id, ...progress }));
      })();
      running.set(id, { stop, ended: work.catch(() => {}) });
      try {
        await work;
        return { uri: fileUri };
      } catch (error) {
        if (stop.signal.aborted) return null;
        throw explainWebFailure(error);
      } finally {
        running.delete(id);
      }
    },
    cancel,
    cancelAll: async () => void (await Promise.all([...running.keys()].map(cancel))),
  };
}

/** Continues what an earlier try has left. The file's time is that of the server's file, which tells a newer one. */
async function download(
  url: string,
  path: string,
  largest: number,
  signal: AbortSignal,
  report: Report,
): Promise<void> {
  const left = await stat(path).catch(() => null);
  const answer = await webRequest(url, {
    signal,
    headers: {
      'accept-encoding': 'identity',
      ...(left?.size && { range: `bytes=${left.size}-`, 'if-range': left.mtime.toUTCString() }),
    },
  });
  const range = /^bytes (?:(\d+)-\d+|\*)\/(\d+|\*)$/.exec(answer.headers.get('content-range') ?? '');
  if (answer.status === 416 && range?.[2] === String(left?.size)) {
    report({ written: Number(range?.[2]), expected: Number(range?.[2]) });
    return;
  }
  if (answer.status === 416 && left?.size) {
    await rm(path);
    return download(url, path, largest, signal, report);
  }
  if (!answer.ok || !answer.body)
    throw Object.assign(new Error(`The server answered ${answer.status}.`), { status: answer.status });

  const start = answer.status === 206 ? Number(range?.[1]) : 0;
  if (start !== 0 && start !== left?.size) throw new Error('The server sent another part of the file.');
  const expected = start + Number(answer.headers.get('content-length') ?? Number.NaN) || 0;
  await mkdir(dirname(path), { recursive: true });
  try {
    await pipeline(
      answer.body,
      (pieces: AsyncIterable<Uint8Array>) => counted(pieces, start, expected, largest, report),
      createWriteStream(path, { flags: start ? 'a' : 'w' }),
    );
  } finally {
    const changed = answer.headers.get('last-modified');
    if (changed) await utimes(path, new Date(), new Date(changed));
  }
}

async function* counted(
  pieces: AsyncIterable<Uint8Array>,
  start: number,
  expected: number,
  largest: number,
  report: Report,
): AsyncGenerator<Uint8Array> {
  let written = start;
  let reportedAt = 0;
  for await (const piece of pieces) {
    written += piece.length;
    if (written > largest) throw new Error('The server sends more than the file has.');
    yield piece;
    if (performance.now() - reportedAt < reportEvery) continue;
    reportedAt = performance.now();
    report({ written, expected });
  }
  report({ written, expected });
}
