/*
 * Asks a SOCKS5 proxy, over the given stream, to lead on to a destination. The exchange goes in
 * strict turns: a greeting, a login if the proxy chooses one, then the request, with each answer
 * read before more is written. Once the promise resolves, the stream belongs to the destination; a
 * refusal on the way is thrown.
 */
import { isIP } from 'node:net';
import type { Duplex } from 'node:stream';
import { createFailure, namedFailure } from '#contract/failure.ts';
import { withoutBrackets } from '#contract/server-address.ts';
import type { Destination } from './reach.ts';
import { readAnswer } from './read-answer.ts';

const version = 5;
const method = { none: 0, password: 2 } as const;
const addressType = { ipv4: 1, name: 3, ipv6: 4 } as const;

/** RFC 1928, with the user name and password of RFC 1929. The proxy resolves the server's name. */
export async function connectThroughSOCKS5(
  stream: Duplex,
  { host, port }: Destination,
  login: { username: string; password: string },
): Promise<void> {
  // Without a user name no login is offered, so a password alone is never sent.
  const methods = login.username ? [method.none, method.password] : [method.none];
  stream.write(Buffer.from([version, methods.length, ...methods]));
  const [spoken, chosen] = await readAnswer(stream, () => 2);
  if (spoken !== version) throw namedFailure('proxy_unusable');
  if (chosen === method.password && login.username) {
    // The leading 1 is the version of the login exchange, which counts apart from that of SOCKS.
    stream.write(Buffer.concat([Buffer.from([1]), short(login.username), short(login.password)]));
    const [, refused] = await readAnswer(stream, () => 2);
    if (refused) throw namedFailure('proxy_login_refused');
  } else if (chosen !== method.none) {
    // Also reached when the proxy picks the password although it wasn't offered, or accepts none
    // of the methods.
    throw namedFailure('proxy_login_required');
  }

  const connect = 1;
  const portBytes = Buffer.from([port >> 8, port & 255]);
  stream.write(Buffer.concat([Buffer.from([version, connect, 0]), addressOf(host), portBytes]));
  const answer = await readAnswer(stream, (received) => {
    // The fifth byte is needed before the length can be told: for a name it holds the name's
    // length.
    if (received.length < 5) return undefined;
    const length = { [addressType.ipv4]: 4, [addressType.ipv6]: 16 }[received[3] as number];
    // Four bytes of head, the address, two of port: 4 + 4 + 2 = 10 for IPv4, and 4 + (1 + 11) + 2
    // = 18 for a name of 11 bytes.
    return 4 + (length ?? 1 + (received[4] as number)) + 2;
  });
  const status = answer[1] as number;
  const address = `${host}:${port}`;
  // Takes the form of Node's own error for a refused connection, which is why `reasons` has no 5.
  if (status === 5) throw createFailure(`connect ECONNREFUSED ${address}`, { code: 'ECONNREFUSED' });
  if (status)
    throw namedFailure('hop_leads_nowhere', { theirWords: `${address}: ${reasons[status] ?? status}` });
}

const reasons: Record<number, string> = {
  1: 'general failure',
  2: 'not allowed by its rules',
  3: 'network is unreachable',
  4: 'no route to host',
  6: 'the connection timed out',
  7: 'it cannot connect',
  8: 'it does not know this kind of address',
};

function addressOf(host: string): Buffer {
  const bare = withoutBrackets(host);
  if (isIP(bare) === 4) return Buffer.from([addressType.ipv4, ...bare.split('.').map(Number)]);
  if (isIP(bare) === 6) return Buffer.concat([Buffer.from([addressType.ipv6]), ipv6(bare)]);
  return Buffer.concat([Buffer.from([addressType.name]), short(bare)]);
}

function ipv6(address: string): Buffer {
  // The URL parser writes the embedded IPv4 form in hexadecimal, too.
  const [head = '', tail] = new URL(`http://[${address}]`).hostname.slice(1, -1).split('::');
  const groups = (part: string | undefined) => (part ? part.split(':') : []);
  // How many zero groups "::" stands for: "fe80::1" has one group on each side, so 8 - 1 - 1 = 6.
  // Without "::" there is no tail, and nothing to fill.
  const gap = tail === undefined ? 0 : 8 - groups(head).length - groups(tail).length;
  const all = [...groups(head), ...Array<string>(gap).fill('0'), ...groups(tail)];
  return Buffer.from(all.map((group) => group.padStart(4, '0')).join(''), 'hex');
}

function short(text: string): Buffer {
  const bytes = Buffer.from(text);
  // The length goes into a single byte, where 256 would become 0. It counts bytes, not characters:
  // "é" takes two.
  if (bytes.length > 255) throw namedFailure('proxy_login_too_long');
  return Buffer.concat([Buffer.from([bytes.length]), bytes]);
}
