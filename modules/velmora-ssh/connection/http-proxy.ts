/*
 * Asks an HTTP proxy, over a stream that is already open, to connect it to a destination. It
 * returns nothing on success, since the same stream then leads to the destination; other answers
 * become named failures.
 */
import type { Duplex } from 'node:stream';
import { namedFailure } from '#contract/failure.ts';
import { joinAddress } from '#contract/server-address.ts';
import type { Destination } from './reach.ts';
import { readAnswer } from './read-answer.ts';

export async function connectThroughHTTPProxy(
  stream: Duplex,
  { host, port }: Destination,
  login: { username: string; password: string },
): Promise<void> {
  const address = joinAddress(host, port);
  const lines = [`CONNECT ${address} HTTP/1.1`, `Host: ${address}`];
  // One of the two is enough: a user "a" without a password is sent as "a:" in base64.
  if (login.username || login.password) {
    const token = Buffer.from(`${login.username}:${login.password}`).toString('base64');
    lines.push(`Proxy-Authorization: Basic ${token}`);
  }
  stream.write(`${lines.join('\r\n')}\r\n\r\n`);

  const answer = await readAnswer(stream, (received) => {
    const end = received.indexOf('\r\n\r\n');
    return end < 0 ? undefined : end + 4;
  });
  const status = /^HTTP\/1\.\d (\d{3})/.exec(answer.toString('latin1'))?.[1];
  if (!status) throw namedFailure('proxy_unusable');
  if (status === '407' || status === '401')
    throw namedFailure(login.username ? 'proxy_login_refused' : 'proxy_login_required');
  // Any 2xx opens the tunnel, not just 200.
  if (!status.startsWith('2'))
    throw namedFailure('hop_leads_nowhere', { theirWords: `${address}: HTTP ${status}` });
}
