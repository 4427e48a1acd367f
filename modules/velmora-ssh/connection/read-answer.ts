import type { Duplex } from 'node:stream';
import { namedFailure } from '#contract/failure.ts';

/**
 * Reads one answer of a proxy. `measure` says how long the answer is, or nothing while that can't be told yet.
 * What follows it belongs to the server behind the proxy and goes back into the stream.
 */
export function readAnswer(
  stream: Duplex,
  measure: (received: Buffer) => number | undefined,
): Promise<Buffer> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  let received: Buffer = Buffer.alloc(0);
  const read = (data: Buffer) => {
    received = Buffer.concat([received, data]);
    const length = measure(received);
    if (length === undefined || received.length < length) {
      if (received.length > 65_536) fail();
      return;
    }
    settle();
    stream.pause();
    if (received.length > length) stream.unshift(received.subarray(length));
    resolve(received.subarray(0, length));
  };
  const fail = () => {
    settle();
    reject(namedFailure('proxy_unusable'));
  };
  const settle = () => {
    stream.off('data', read).off('end', fail).off('close', fail).off('error', fail);
  };
  stream.on('data', read).on('end', fail).on('close', fail).on('error', fail);
  stream.resume();
  return promise;
}
