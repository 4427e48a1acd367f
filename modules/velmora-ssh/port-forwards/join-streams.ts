import type { Duplex } from 'node:stream';

/**
 * Carries data both ways between two connections. Each direction ends by itself, as programs expect that send all
 * they have and then wait for the answer. A connection that breaks takes the other with it.
 */
export function joinStreams(one: Duplex, other: Duplex): void {
  // The caller may have gone while the way to the target was opened.
  if (one.destroyed) return void other.destroy();
  one.pipe(other);
  other.pipe(one);
  endWith(one, other);
  endWith(other, one);
}

function endWith(stream: Duplex, other: Duplex): void {
  stream.on('error', () => other.destroy());
  stream.on('close', () => {
    // Closed in both directions: what it has sent may still be on its way out of the other.
    if (stream.readableEnded) other.end(() => other.destroy());
    else other.destroy();
  });
}
