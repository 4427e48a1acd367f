import { once } from 'node:events';
import { isIP } from 'node:net';
import { Duplex } from 'node:stream';
import { setImmediate as othersTurn } from 'node:timers/promises';
import { type ConnectionOptions, connect, type TLSSocket } from 'node:tls';
import { createFailure } from '#contract/failure.ts';
import { withoutBrackets } from '#contract/server-address.ts';
import { unlessAborted } from './deadline.ts';
import { trustSystemAuthorities } from './system-authorities.ts';

/** Bytes that are decrypted without a look at the clock. */
const piece = 8192;
/** In milliseconds. */
const longestTurn = 5;
/**
 * Bytes that bring nothing to read: more than any usual greeting takes. New keys can come without an end, and twice as
 * many certificates take half a second.
 */
const mostBarren = 48 * 1024;
/** Some servers greet again to ask for a certificate. */
const mostGreetings = 3;

/** TLS to the web side of a server. All connections of the host go through here: see `readInTurns`. */
export async function encrypt(
  host: string,
  stream: Duplex,
  signal: AbortSignal,
  options: ConnectionOptions = {},
): Promise<TLSSocket> {
  // What happens to it meanwhile shows with the first read.
  stream.on('error', () => {});
  await trustSystemAuthorities();
  const bare = withoutBrackets(host);
  const servername = isIP(bare) ? '' : bare;
  const socket = readInTurns(stream, (error) => secured.destroy(error));
  let secured: TLSSocket;
  try {
    secured = connect({ socket, host: bare, servername, ALPNProtocols: ['http/1.1'], ...options });
    // Stays for good: whoever takes over hears errors of his own.
    secured.on('error', () => {});
    // As with a plain socket.
    secured.allowHalfOpen = false;
    let [greetings, barren, read] = [0, 0, 0];
    secured.on('secure', () => {
      if (++greetings > mostGreetings)
        secured.destroy(createFailure('The server greets without an end.', { code: 'server_misbehaves' }));
    });
    socket.on('data', (bytes: Buffer) => {
      barren = secured.bytesRead > read ? 0 : barren + bytes.length;
      read = secured.bytesRead;
      if (barren > mostBarren)
        secured.destroy(
          createFailure('The server sends nothing that can be read.', { code: 'server_misbehaves' }),
        );
    });
    await unlessAborted(signal, once(secured, 'secureConnect'));
    return secured;
  } catch (error) {
    stream.destroy();
    throw error;
  }
}

/**
 * Node decrypts up to 2 MB at once, and of new keys, which a server may send without an end, that takes a second in
 * which the whole host stands still.
 */
export function readInTurns(stream: Duplex, fail: (error: Error) => void): Duplex {
  const pieces = piecesOf(stream);
  return new Duplex({
    readableHighWaterMark: 1,
    read() {
      pieces.next().then(
        // Out of the promise, which would keep what a reader throws from the work that it belongs to.
        ({ value }) => process.nextTick(() => this.push(value ?? null)),
        (error) => this.destroy(error),
      );
    },
    // The farewell to somebody who has hung up.
    write: (bytes, _, done) => void (stream.writableEnded ? done() : stream.write(bytes, done)),
    final: (done) => void stream.end(() => done()),
    // Told as an error of this stream, a failure would reach the socket's user twice, also after it has closed.
    destroy(error, done) {
      stream.destroy();
      if (error) fail(error);
      done(null);
    },
  });
}

async function* piecesOf(stream: Duplex): AsyncGenerator<Buffer> {
  let began = performance.now();
  for await (const bytes of stream as AsyncIterable<Buffer>)
    for (let at = 0; at < bytes.length; at += piece) {
      yield bytes.subarray(at, at + piece);
      if (performance.now() - began < longestTurn) continue;
      await othersTurn();
      began = performance.now();
    }
}
