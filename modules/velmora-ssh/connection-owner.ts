import { execFile } from 'node:child_process';
import { open } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { release } from 'node:os';
import { promisify } from 'node:util';

/** Whether the system tells whose a connection is. On Android every app is a user of its own, the browser too. */
export const tellsOwners = process.platform === 'linux' && !process.env.ANDROID_ROOT;

/** Browsers outside come as root there, or by connections of which the system lists one end. */
const isInWindows = /microsoft/i.test(release());

/** Has closed the connection again, or comes from an address of this machine that browsers don't take for it. */
const nobody = -1;

/** Where browsers and tunnels come from. With all others, one could open a hundred thousand connections at once. */
const usualAddress = /^(::1|127\.0\.0\.1)$/;

const answers = new WeakMap<Socket, Promise<number | undefined>>();

/** Whether another user of this machine has opened the connection. False where the system doesn't tell. */
export async function isFromOtherUser(socket: Socket): Promise<boolean> {
  const owner = await ownerOf(socket);
  return owner !== undefined && !isOurs(owner);
}

/** Whether it is this user beyond doubt: some SSH servers open the tunnels of all users as root. */
export async function isFromThisUser(socket: Socket): Promise<boolean> {
  const owner = await ownerOf(socket);
  return owner !== undefined && (owner === process.getuid?.() || (owner === 0 && isInWindows));
}

/**
 * Whether others listen at this port, too, besides our `doors`, or another user still holds connections that browsers
 * have made to it. A program can stop listening and keep these: the browser would go on asking it in our place.
 */
export async function isShared(port: number, doors: number): Promise<boolean> {
  if (!tellsOwners) return false;
  const ends = ['127.0.0.1', '0.0.0.0', '::1', '::'].map((address) => endPoint(address, port));
  let listening = 0;
  for await (const connections of readConnections())
    for (const { local, remote, owner } of connections) {
      if (!ends.includes(local)) continue;
      if (!isOurs(owner)) return true;
      if (remote.endsWith(':0000')) listening++;
    }
  return listening > doors;
}

/**
 * A port may also be bound without listening. From there, a program can begin the connection that a browser makes to us,
 * and has it. Versions of "ss" before 6.8 don't tell. The app's own port has a surer way (`host/web/listen-locally.ts`).
 */
export async function isBoundByOtherUser(port: number): Promise<boolean> {
  if (!tellsOwners) return false;
  const { stdout } = await run('ss', ['-HtnBe', `sport = :${port}`]).catch(() => ({ stdout: '' }));
  return [...stdout.matchAll(/ uid:(\d+)/g)].some(([, owner]) => !isOurs(Number(owner)));
}

const run = promisify(execFile);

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
  if (!usualAddress.test(remoteAddress ?? '')) return nobody;
  const there = endPoint(remoteAddress, remotePort);
  const here = endPoint(localAddress, localPort);
  // The table may change while it is read, and so lack a row.
  const owner = (await lookUp(`${there} ${here}`)) ?? (await lookUp(`${there} ${here}`));
  if (owner !== undefined || isInWindows) return owner;
  // Some sandboxes list nothing. Others list our own listening, too.
  return (await lookUp(`${here} ${there.replace(/\w/g, '0')}`)) === undefined ? undefined : nobody;
}

type Owners = Map<string, number>;

/** Connections that the next reading looks for. */
let wanted = new Set<string>();
let nextReading: Promise<Owners> | null = null;
let lastReading: Promise<Owners> = Promise.resolve(new Map());

/**
 * Other users can open any number of connections, and make each reading long. So there is one at a time, for all who
 * have asked before it began.
 */
async function lookUp(ends: string): Promise<number | undefined> {
  wanted.add(ends);
  const begin = () => {
    lastReading = findOwners(wanted);
    wanted = new Set();
    nextReading = null;
    return lastReading;
  };
  nextReading ??= lastReading.then(begin, begin);
  return (await nextReading).get(ends);
}

async function findOwners(asked: Set<string>): Promise<Owners> {
  const owners: Owners = new Map();
  for await (const connections of readConnections()) {
    for (const { local, remote, owner, process } of connections)
      if (process !== '0' && asked.has(`${local} ${remote}`)) owners.set(`${local} ${remote}`, owner);
    if (owners.size === asked.size) break;
  }
  return owners;
}

interface Connection {
  local: string;
  remote: string;
  owner: number;
  /** "0": none holds it any more. Such rows name root, and can have the ends of another user's new connection. */
  process: string;
}

/** Those of the whole system, one for each end on this machine. Others have their turns between the parts. */
async function* readConnections(): AsyncGenerator<Connection[]> {
  for (const table of ['/proc/net/tcp', '/proc/net/tcp6']) {
    const file = await open(table).catch((error) => {
      // With no file left to open, nobody may pass for a user whom the system doesn't tell.
      if (error.code === 'EMFILE' || error.code === 'ENFILE') throw error;
    });
    if (!file) continue;
    try {
      const part = Buffer.alloc(65_536);
      let rest = '';
      for (let size = -1; size !== 0; ) {
        size = (await file.read(part)).bytesRead;
        const lines = (rest + part.toString('latin1', 0, size)).split('\n');
        rest = lines.pop() ?? '';
        yield lines.map(readRow);
      }
    } finally {
      await file.close();
    }
  }
}

function readRow(line: string): Connection {
  const [, local = '', remote = '', , , , , owner, , process = ''] = line.trim().split(/\s+/);
  return { local: withoutMapping(local), remote: withoutMapping(remote), owner: Number(owner), process };
}

/** A socket made for IPv6 reaches our other address too, and stands in the second table. */
const withoutMapping = (end: string): string => end.replace(/^0{16}FFFF0000/, '');

/** As the system writes it: the bytes of the address backwards, in fours. */
function endPoint(address = '', port = 0): string {
  const bytes = address.startsWith('::')
    ? [...Array(12).fill(0), Number(address.slice(2)), 0, 0, 0]
    : address.split('.').reverse().map(Number);
  return `${bytes.map((byte) => hex(byte, 2)).join('')}:${hex(port, 4)}`;
}

const hex = (number: number, length: number): string =>
  number.toString(16).toUpperCase().padStart(length, '0');
