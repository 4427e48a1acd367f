import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isFromOtherUser } from './connection-owner.ts';

const server = createServer();
const nobody = 65_534;
/** Only root can play another user. */
const canBeOthers = process.platform === 'linux' && process.getuid?.() === 0;

beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'));
afterAll(() => void server.close());

async function connectAs(uid: number, options: object): Promise<Socket> {
  const { port } = server.address() as AddressInfo;
  const script = `require('node:net').connect(${JSON.stringify({ port, ...options })})`;
  const accepted = once(server, 'connection');
  const child = spawn(process.execPath, ['-e', script], { uid, cwd: '/', stdio: 'ignore' });
  const [socket] = await accepted;
  socket.on('error', () => {}).once('close', () => child.kill());
  return socket;
}

test
  .skipIf(!canBeOthers)
  .each([
    { host: '127.0.0.1' },
    { host: '127.0.0.1', localAddress: '127.0.0.9' },
    { host: '::ffff:127.0.0.1' },
  ])('another user is known by a connection with %o', async (options) => {
  for (const [uid, isOther] of [
    [nobody, true],
    [0, false],
  ] as const) {
    const socket = await connectAs(uid, options);
    expect(await isFromOtherUser(socket), `user ${uid}`).toBe(isOther);
    socket.destroy();
  }
});
