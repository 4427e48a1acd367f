import type { Duplex } from 'node:stream';

/** Node reads 2 MB from one connection before it looks at the next: a keystroke's echo would wait as long. */
const turn = 256 * 1024;

/** Lets other connections have their turn while much arrives on this one. Call it once the stream is being read. */
export function takeTurns(stream: Duplex): void {
  let read = 0;
  stream.on('data', (bytes: Buffer) => {
    read += bytes.length;
    if (read < turn) return;
    read = 0;
    stream.pause();
    setImmediate(() => stream.resume());
  });
}
