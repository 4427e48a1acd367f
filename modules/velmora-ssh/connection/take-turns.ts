import type { Duplex } from 'node:stream';

/**
 * Node reads 2 MB from one connection before it looks at the next: a keystroke's echo would wait as long, and once more
 * for each connection that floods.
 */
const most = 64 * 1024;
/** In milliseconds: of small packets, fewer bytes take as long. */
const longest = 5;

/** Those that have had their turn. Each time round, one of them goes on, beside all that have had none. */
const waiting: Duplex[] = [];

function goOn(): void {
  waiting.shift()?.resume();
  if (waiting.length > 0) setImmediate(goOn);
}

/** Lets other connections have their turn while much arrives on this one. Call it once the stream is being read. */
export function takeTurns(stream: Duplex): void {
  let read = 0;
  let started: number | null = null;
  const next = () => {
    read = 0;
    started = null;
  };
  // Ahead of those who work on what has arrived, and then behind them. Their answers leave together.
  stream.prependListener('data', () => {
    stream.cork();
    if (started === null) setImmediate(next);
    started ??= performance.now();
  });
  stream.on('data', (bytes: Buffer) => {
    stream.uncork();
    read += bytes.length;
    if (stream.isPaused() || (read < most && performance.now() - (started ?? 0) < longest)) return;
    stream.pause();
    if (waiting.push(stream) === 1) setImmediate(goOn);
  });
}
