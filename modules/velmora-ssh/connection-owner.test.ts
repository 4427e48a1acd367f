/*
 * Tries `isFromOtherUser` on real connections that child processes open under chosen user ids.
 * Both servers pass their sockets to the same 'connection' event, and each test takes the next one
 * from there, so connections must be made one after another. Changing the user needs root on
 * Linux; elsewhere the tests are skipped.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { networkInterfaces } from 'node:os';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runAs } from '#lab/run-as.ts';
import { isFromOtherUser } from './connection-owner.ts';

const server = createServer();
const server6 = createServer((socket) => server.emit('connection', socket));
/**
 * Undefined on a machine without an outside IPv6 address, which skips the test that needs one.
 */
const otherAddress = Object.values(networkInterfaces())
  .flat()
  .find((each) => each?.family === 'IPv6' && !each.internal && !each.scopeid)?.address;
const nobody = 65_534;
/** Only root can play another user. */
const canBeOthers = process.platform === 'linux' && process.getuid?.() === 0;

beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Takes the port that the first server was given, so that one has to be listening already.
  await once(server6.listen((server.address() as AddressInfo).port, '::1'), 'listening');
});
afterAll(() => {
  server.close();
  server6.close();
});

async function connectAs(uid: number, options: object): Promise<Socket> {
  const { port } = server.address() as AddressInfo;
  const script = `require('node:net').connect(${JSON.stringify({ port, ...options })})`;
  // Listened for before the child starts, so its connection can't be missed.
  const accepted = once(server, 'connection');
  const child = runAs(uid, script);
  const [socket] = await accepted;
  // Destroying the socket thus also ends the child that holds the other end.
  socket.on('error', () => {}).once('close', () => child.kill());
  return socket;
}

// The second host makes the client use an IPv6 socket, whose row has the mapped form of the
// address that `withoutMapping` shortens.
test.skipIf(!canBeOthers).each([{ host: '127.0.0.1' }, { host: '::ffff:127.0.0.1' }])(
  'another user is known by a connection with %o',
  async (options) => {
    for (const [uid, isOther] of [
      [nobody, true],
      [0, false],
    ] as const) {
      const socket = await connectAs(uid, options);
      expect(await isFromOtherUser(socket), `user ${uid}`).toBe(isOther);
      socket.destroy();
    }
  },
);

test.skipIf(!canBeOthers || !otherAddress)('so is one who comes from another address', async () => {
  // The target is loopback, but the source isn't one of the two usual addresses, so the answer
  // comes without a look at the table.
  for (const [host, localAddress] of [
    ['::1', otherAddress],
    ['127.0.0.1', '127.0.0.9'],
  ]) {
    const socket = await connectAs(nobody, { host, localAddress });
    expect(await isFromOtherUser(socket), localAddress).toBe(true);
    socket.destroy();
  }
});

/** Leaves the end of a closed connection behind, which the system lists as root's, and uses its port once more. */
const passForRoot = `use Socket;
my $to = sockaddr_in($ARGV[0], INADDR_LOOPBACK);
my $from = sockaddr_in(0, INADDR_LOOPBACK);
for my $device ("lo\\0", '') {
  socket my $socket, AF_INET, SOCK_STREAM, 0;
  setsockopt $socket, SOL_SOCKET, SO_REUSEADDR, 1;
  setsockopt $socket, SOL_SOCKET, 25, $device if $device;
  bind $socket, $from or die $!;
  $from = getsockname $socket;
  connect $socket, $to or die $!;
  shutdown $socket, 1 if $device;
  sysread $socket, my $rest, 1;
}`;

test.skipIf(!canBeOthers)(
  'another user is known on the port of a connection that was just closed',
  async () => {
    const { port } = server.address() as AddressInfo;
    const first = once(server, 'connection');
    const child = spawn('perl', ['-e', passForRoot, String(port)], {
      uid: nobody,
      cwd: '/',
      stdio: 'inherit',
    });
    const [closed] = await first;
    const second = once(server, 'connection');
    // Reading to the end lets Node close its side, too. Only then does the script's `sysread`
    // return and its second connection begin, from the same port.
    closed.resume();
    const [socket] = await second;
    // The row left by the first connection names root but no process. Were it not passed over, the
    // answer could be false.
    expect(await isFromOtherUser(socket)).toBe(true);
    socket.destroy();
    child.kill();
  },
);
