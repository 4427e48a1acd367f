import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** Whether the system tells whose a connection is. On Android every app is a user of its own, the browser too. */
export const tellsOwners = process.platform === 'linux' && !process.env.ANDROID_ROOT;

const answers = new WeakMap<Socket, Promise<number | undefined>>();

/** Whether another user of this machine has opened the connection. False where the system doesn't tell. */
export async function isFromOtherUser(socket: Socket): Promise<boolean> {
  const owner = await ownerOf(socket);
  return owner !== undefined && !isOurs(owner);
}

/** False, too, where the system doesn't tell. */
export async function isFromThisUser(socket: Socket): Promise<boolean> {
  const owner = await ownerOf(socket);
  return owner !== undefined && isOurs(owner);
}

/**
 * Whether another user still holds connections that browsers have made to this port. A program can stop listening and
 * keep these: the browser would go on asking it in our place.
 */
export async function isHeldByOtherUser(port: number): Promise<boolean> {
  if (!tellsOwners) return false;
  const end = `:${hex(port, 4)}`;
  const rows = (await readConnections()).map((line) => line.trim().split(/\s+/));
  return rows.some(([, local = '', , , , , , owner]) => local.endsWith(end) && !isOurs(Number(owner)));
}

/** Root may do everything anyway, and is who brings a browser outside a virtual machine here. */
const isOurs = (owner: number): boolean => owner === 0 || owner === process.getuid?.();

function ownerOf(socket: Socket): Promise<number | undefined> {
  const answer = answers.get(socket) ?? findOwner(socket);
  answers.set(socket, answer);
  return answer;
}

async function findOwner(socket: Socket): Promise<number | undefined> {
  if (!tellsOwners) return undefined;
  const { remoteAddress, remotePort, localAddress, localPort } = socket;
  const ends = [endPoint(remoteAddress, remotePort), endPoint(localAddress, localPort)] as const;
  // The table may change while it is read, and so lack a row.
  return (await findRow(...ends)) ?? (await findRow(...ends));
}

async function findRow(from: string, to: string): Promise<number | undefined> {
  // A socket made for IPv6 reaches our other address too, and stands in the second table.
  const mapped = '0000000000000000FFFF0000';
  const row = (await readConnections()).find(
    (line) => line.includes(`: ${from} ${to} `) || line.includes(`: ${mapped}${from} ${mapped}${to} `),
  );
  return row === undefined ? undefined : Number(row.trim().split(/\s+/)[7]);
}

/** Those of the whole system, a line for each end on this machine. */
async function readConnections(): Promise<string[]> {
  const tables = await Promise.all(
    ['/proc/net/tcp', '/proc/net/tcp6'].map((table) => readFile(table, 'utf8').catch(() => '')),
  );
  return tables.join('').split('\n');
}

/** As the system writes it: the bytes of the address backwards, in fours. */
function endPoint(address = '', port = 0): string {
  const bytes =
    address === '::1' ? [...Array(12).fill(0), 1, 0, 0, 0] : address.split('.').reverse().map(Number);
  return `${bytes.map((byte) => hex(byte, 2)).join('')}:${hex(port, 4)}`;
}

const hex = (number: number, length: number): string =>
  number.toString(16).toUpperCase().padStart(length, '0');
