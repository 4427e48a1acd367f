import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

const answers = new WeakMap<Socket, Promise<boolean>>();

/**
 * Whether another user of this machine has opened the connection. False where the system doesn't tell. Root may do
 * everything anyway, and is who brings a browser outside a virtual machine here.
 */
export function isFromOtherUser(socket: Socket): Promise<boolean> {
  const answer = answers.get(socket) ?? findOut(socket);
  answers.set(socket, answer);
  return answer;
}

async function findOut(socket: Socket): Promise<boolean> {
  // There every app is a user of its own, the browser too.
  if (process.platform === 'android' || process.env.ANDROID_ROOT) return false;
  const { remoteAddress, remotePort, localAddress, localPort } = socket;
  const ends = [endPoint(remoteAddress, remotePort), endPoint(localAddress, localPort)] as const;
  // The table may change while it is read, and so lack a row.
  const owner = (await findOwner(...ends)) ?? (await findOwner(...ends));
  return owner !== undefined && owner !== 0 && owner !== process.getuid?.();
}

async function findOwner(from: string, to: string): Promise<number | undefined> {
  const tables = await Promise.all(
    ['/proc/net/tcp', '/proc/net/tcp6'].map((table) => readFile(table, 'utf8').catch(() => '')),
  );
  // A socket made for IPv6 reaches us too, and stands in the second table.
  const mapped = '0000000000000000FFFF0000';
  const row = tables
    .join('')
    .split('\n')
    .find((line) => line.includes(`: ${from} ${to} `) || line.includes(`: ${mapped}${from} ${mapped}${to} `));
  return row === undefined ? undefined : Number(row.trim().split(/\s+/)[7]);
}

/** As the system writes it: the bytes of the address backwards. */
function endPoint(address = '', port = 0): string {
  const bytes = [...address.split('.').reverse().map(Number), port >> 8, port & 0xff];
  const [a, b, c, d, high, low] = bytes.map((byte) => byte.toString(16).toUpperCase().padStart(2, '0'));
  return `${a}${b}${c}${d}:${high}${low}`;
}
