import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

const loopback = '0100007F';

/** Whether another user of this machine has opened the connection. False where the system doesn't tell. */
export async function isFromOtherUser({ remotePort, localPort }: Socket): Promise<boolean> {
  const table = await readFile('/proc/net/tcp', 'utf8').catch(() => '');
  const ends = `${endPoint(remotePort)} ${endPoint(localPort)} `;
  const row = table.split('\n').find((line) => line.includes(`: ${ends}`));
  const owner = row?.trim().split(/\s+/)[7];
  return owner !== undefined && Number(owner) !== process.getuid?.();
}

const endPoint = (port = 0): string => `${loopback}:${port.toString(16).toUpperCase().padStart(4, '0')}`;
