// Runs as a worker: an SSH server with files, and a Telnet server, that now and then say what no honest one does.

import { type AddressInfo, createServer, type Socket } from 'node:net';
import { parentPort, workerData } from 'node:worker_threads';
import type { ServerChannel } from 'ssh2';
import { type ServerInside, startScriptedServer } from '#lab/scripted-server.ts';
import { createPacketReader, encodePacket, type Field } from '#modules/velmora-ssh/sftp/packet.ts';
import { createRandom, damage, type Random } from './random.ts';

const { seed } = workerData as { seed: number };
let connections = 0;
/** Each connection has choices of its own, whatever the others do at the same time. */
const nextRandom = () => createRandom(seed * 1_000_003 + connections++);

const ssh = await startScriptedServer({
  meddle: (inside) => damagePackets(inside, nextRandom()),
  run: (channel, command) =>
    command === 'sftp' ? serveFiles(channel, nextRandom()) : answerCommand(channel, nextRandom()),
});
// A broken rule often breaks the server's own library first.
process.on('uncaughtException', () => {}).on('unhandledRejection', () => {});
const telnet = createServer((socket) => serveTelnet(socket, nextRandom())).listen(0, '127.0.0.1', () =>
  parentPort?.postMessage({ ssh: ssh.port, telnet: (telnet.address() as AddressInfo).port }),
);

/** One connection in four is honest up to its channels, so that what lies behind them is reached, too. */
function damagePackets(inside: ServerInside, random: Random): void {
  const rate = random.pick([0, 0.003, 0.02, 0.2]);
  let cipher = inside._cipher;
  const take = (next: ServerInside['_cipher']) => {
    const encrypt = next.encrypt.bind(next);
    const send = (payload: Buffer) => {
      const packet = next.allocPacket(payload.length);
      packet.set(payload, 5);
      encrypt(packet);
    };
    next.encrypt = (packet) => {
      const payload = packet.subarray(5, 4 + packet.readUInt32BE(0) - (packet[4] as number));
      if (!random.chance(rate)) return encrypt(packet);
      const copies = random.chance(0.1) ? random.number(2000) : 1;
      if (random.chance(0.3)) send(inventPacket(random));
      if (random.chance(0.1)) return;
      const damaged = random.chance(0.7) ? damage(payload, random) : Buffer.from(payload);
      for (let copy = 0; copy < copies; copy++) send(damaged);
    };
    cipher = next;
  };
  take(cipher);
  Object.defineProperty(inside, '_cipher', { get: () => cipher, set: take });
}

/** Any message with fields that look right. */
function inventPacket(random: Random): Buffer {
  const types = [
    1, 2, 3, 4, 6, 7, 20, 21, 30, 31, 51, 52, 53, 60, 80, 81, 82, 90, 91, 92, 93, 94, 95, 96, 97, 98, 99,
  ];
  const names = [
    'exit-status',
    'exit-signal',
    'keepalive@openssh.com',
    'hostkeys-00@openssh.com',
    'session',
    'x11',
  ];
  const fields = Array.from({ length: random.number(7) }, (): Field => {
    if (random.chance(0.6)) return random.pick([0, 1, 2, 3, 32_768, 0xffffffff]);
    return random.chance(0.5) ? Buffer.from(random.pick(names)) : random.bytes(random.number(50));
  });
  return encodePacket(random.pick(types), fields).subarray(4);
}

const status = 101;

function serveFiles(channel: ServerChannel, random: Random): void {
  const text = (value: string) => Buffer.from(value);
  const attributes = (): Field[] =>
    random.chance(0.8) ? [4, random.pick([0o040755, 0o100644, 0o120777, 0])] : [random.number(2 ** 32)];
  const name = () => random.pick(['a', 'b c', '..', '../../etc/x', '', 'é', '/', 'x'.repeat(300)]);
  const listing = (): Field[] => {
    const count = random.pick([0, 1, 3, 100]);
    const entries = Array.from({ length: count }, () => [text(name()), text(''), ...attributes()]).flat();
    return [random.chance(0.9) ? count : random.number(2 ** 32), ...entries];
  };
  const answers: Record<number, (id: number) => [type: number, ...fields: Field[]]> = {
    3: (id) => [102, id, text('handle')],
    5: (id) => (random.chance(0.3) ? [status, id, 1] : [103, id, random.bytes(random.number(2000))]),
    7: (id) => [105, id, ...attributes()],
    8: (id) => [105, id, ...attributes()],
    11: (id) => [102, id, text('handle')],
    12: (id) => (random.chance(0.3) ? [status, id, 1] : [104, id, ...listing()]),
    16: (id) => [104, id, 1, text(random.chance(0.9) ? '/home' : name()), text(''), 0],
    17: (id) => [105, id, ...attributes()],
  };
  const read = createPacketReader((packet) => {
    const id = packet.length > 4 ? packet.readUInt32BE(1) : 0;
    const [type, ...fields]: [number, ...Field[]] =
      packet[0] === 1
        ? [2, 3, text('limits@openssh.com'), text('1')]
        : (answers[packet[0] as number]?.(id) ?? [status, id, random.number(9), text('said'), text('')]);
    const answer = encodePacket(type, fields);
    channel.write(random.chance(0.05) ? damage(answer, random) : answer);
  });
  channel.on('data', read).on('error', () => {});
}

/** Looks like the answer of each tool, with rows that aren't what they should be. */
function answerCommand(channel: ServerChannel, random: Random): void {
  const rows = [
    '{"id":"1","name":"/a","labels":null,"imageId":"2","networks":"x,y","createdAt":"now"}',
    '{"id":7}',
    '{"Server":{"Version":"1"},"Client":null}',
    '{broken',
    'null',
    'Id=a.service\nLoadState=loaded\nActiveState=active',
    '$1:1:1:1:1::work:/home',
    '1 (init) S 0 1 1 0 -1 4194560 1 1 1 1 1 1 1 1 20 0 1 0 5 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1',
    '1/status:Uid:\t0\t0\t0\t0',
    'linux',
    'ps',
    '',
  ];
  const parts = Array.from(
    { length: random.number(40) },
    () => random.pick(rows) + random.pick(['\n', '\0', ':']),
  );
  const answer = Buffer.from(`\x1eanswer\n${parts.join('')}`);
  channel.on('error', () => {});
  channel.write(random.chance(0.3) ? damage(answer, random) : answer);
  if (random.chance(0.1)) for (let piece = 0; piece < 500; piece++) channel.write(random.bytes(100));
  if (random.chance(0.9)) channel.exit(random.pick([0, 1, 127]));
  if (random.chance(0.9)) channel.end();
}

function serveTelnet(socket: Socket, random: Random): void {
  const say = () => {
    const option = random.pick([0, 1, 3, 24, 31, 39, 255]);
    return random.pick([
      Buffer.of(255, random.pick([251, 252, 253, 254]), option),
      Buffer.of(255, 250, option, 1, 255, 240),
      Buffer.of(255, 250, option),
      Buffer.of(255),
      Buffer.from(`\x1b[?${'9'.repeat(random.number(500))}`),
      Buffer.from('\x1b[?1049;2004h text \x1b[c\r\n'),
      random.bytes(random.number(300)),
    ]);
  };
  socket.on('error', () => {}).resume();
  const timer = setInterval(() => {
    for (let count = random.pick([1, 10, 2000]); count > 0; count--) socket.write(say());
    if (random.chance(0.02)) socket.destroy();
  }, 5);
  socket.on('close', () => clearInterval(timer));
}
