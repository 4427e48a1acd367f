import type { Duplex } from 'node:stream';
import { connectError } from '#modules/velmora-ssh/connection/connect-failure.ts';
import type { Destination } from '#modules/velmora-ssh/connection/reach.ts';
import { readAnswer } from '#modules/velmora-ssh/connection/read-answer.ts';

const version = 5;
const connect = 1;
const noLogin = 0;
const addressType = { ipv4: 1, name: 3, ipv6: 4 } as const;
const reply = { done: 0, refusedByTarget: 5, failed: 1, unknownCommand: 7, unknownAddress: 8 } as const;

/**
 * Lets a client choose its target, by RFC 1928 and without a login. Names go on as they are. `open` makes the way
 * there; the client hears how that went.
 */
export async function serveSOCKS5<Way>(
  client: Duplex,
  open: (target: Destination) => Promise<Way>,
): Promise<Way> {
  const answer = (status: number) => client.write(Buffer.from([version, status, 0, 1, 0, 0, 0, 0, 0, 0]));

  const [spoken, , ...logins] = await readAnswer(client, (greeting) => 2 + (greeting[1] ?? 0));
  if (spoken !== version) throw new Error('The client does not speak SOCKS5.');
  const isOpen = logins.includes(noLogin);
  client.write(Buffer.from([version, isOpen ? noLogin : 0xff]));
  if (!isOpen) throw new Error('The client wants to log in.');

  const request = await readAnswer(client, (received) => {
    const length = addressLength(received);
    return length === undefined ? undefined : 4 + length + 2;
  });
  if (request[1] !== connect) {
    answer(reply.unknownCommand);
    throw new Error('The client wants more than a connection.');
  }
  const target = targetOf(request);
  if (!target) {
    answer(reply.unknownAddress);
    throw new Error('The client gives no usable address.');
  }
  try {
    const way = await open(target);
    answer(reply.done);
    return way;
  } catch (error) {
    answer(connectError(error).code === 'ECONNREFUSED' ? reply.refusedByTarget : reply.failed);
    throw error;
  }
}

/** Undefined until it has come. An address of unknown kind has none. */
function addressLength(request: Buffer): number | undefined {
  if (request.length < 5) return undefined;
  if (request[3] === addressType.ipv4) return 4;
  if (request[3] === addressType.ipv6) return 16;
  return request[3] === addressType.name ? 1 + (request[4] as number) : 0;
}

function targetOf(request: Buffer): Destination | null {
  const address = request.subarray(4, -2);
  const port = request.readUInt16BE(request.length - 2);
  switch (request[3]) {
    case addressType.ipv4:
      return { host: address.join('.'), port };
    case addressType.ipv6: {
      const groups = Array.from({ length: 8 }, (_, index) => address.readUInt16BE(index * 2).toString(16));
      return { host: groups.join(':'), port };
    }
    case addressType.name: {
      return { host: address.subarray(1).toString(), port };
    }
    default:
      return null;
  }
}
