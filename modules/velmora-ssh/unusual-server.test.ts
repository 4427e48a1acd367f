import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { afterAll, expect, test, vi } from 'vitest';
import { createLabEngine, type HostConfig, labHost } from '#lab/lab-engine.ts';
import {
  type Script,
  type ScriptedServer,
  type ServerInside,
  sendMessage,
  startScriptedServer,
} from '#lab/scripted-server.ts';
import { openConnection } from './connection/connection.ts';
import { openSession, ping } from './connection/ssh2-internals.ts';
import { runCommand } from './run-command.ts';
import { runScript } from './run-script.ts';

const { engine, hostKey, open, shows } = createLabEngine();
afterAll(() => engine.close());

async function connect({ port }: ScriptedServer, log = (_line: string) => {}) {
  const config = labHost(port, { knownHostPublicKey: await hostKey(port) });
  return openConnection([config], { signal: AbortSignal.timeout(60_000), log, ask: null, showBanner() {} });
}

test('a server that knows the key exchange that no quantum computer breaks gets it', async () => {
  const server = await startScriptedServer();
  const lines: string[] = [];
  (await connect(server, (line) => lines.push(line))).close();
  expect(lines.join()).toContain('mlkem768x25519-sha256');
  server.close();
});

const refusal = { code: 'refused_at_once', details: { message: 'Not allowed at this time' } };
test.each([
  ['end', 'Not allowed \x1b[1mat this time\r\n', refusal],
  ['resetAndDestroy', 'Not allowed at this time\r\n', refusal],
  // As a web server with encryption says it.
  ['end', '\x15\x03\x03\0\x02\x02F', { code: 'no_ssh' }],
] as const)('a server that lets nobody in is shown in its words: %s after %j', async (end, words, error) => {
  const server = createServer((client) => {
    client.write(words);
    client.once('data', () => client[end]());
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  expect(await engine.connect(labHost(port))).toMatchObject({ ok: false, error });
  server.close();
});

test('a server without shells serves files, but no terminal', async () => {
  const server = await startScriptedServer({ hasShell: false });
  const knownHostPublicKey = await hostKey(server.port);
  expect(await engine.connect(labHost(server.port, { knownHostPublicKey }))).toMatchObject({
    ok: false,
    error: { code: 'no_terminal' },
  });

  const id = await open(server.port, { notificationPurpose: 'sftp' });
  await expect(engine.write(id, 'x')).rejects.toThrow('shell');
  expect(await engine.detectOS(id)).toBe('Scripted OS');
  server.close();
});

test.each<[string, Script, Partial<HostConfig>]>([
  ['gives no pseudo-terminal', { hasPTY: false }, {}],
  ['allows two channels, while ten commands want one', { channelLimit: 2 }, {}],
])('a terminal works where the server %s', async (_, script) => {
  const server = await startScriptedServer(script);
  const id = await open(server.port);
  await shows(id, /ready/);
  const answers = await Promise.all(Array.from({ length: 10 }, () => engine.detectOS(id)));
  expect(new Set(answers)).toEqual(new Set(['Scripted OS']));
  server.close();
});

test('a server that refuses its files keeps its channels for other work', async () => {
  const server = await startScriptedServer({ hasFiles: false, channelLimit: 2 });
  const id = await open(server.port);
  for (let time = 0; time < 3; time++)
    await expect(engine.listSFTPDirectory(id, '/')).rejects.toMatchObject({ code: 'no_sftp' });
  expect(await engine.detectOS(id)).toBe('Scripted OS');
  server.close();
});

test('a server that refuses commands is asked once, and gets the channel back', async () => {
  let opened = 0;
  const server = await startScriptedServer({
    hasCommands: false,
    channelLimit: 1,
    meddle(protocol) {
      const confirm = protocol.channelOpenConfirm;
      protocol.channelOpenConfirm = (...channel) => {
        opened++;
        confirm.apply(protocol, channel);
      };
    },
  });
  const connection = await connect(server);
  for (let time = 0; time < 3; time++)
    await expect(runScript(connection, 'true')).rejects.toThrow('Unable to exec');
  expect(opened).toBe(1);
  const open = () => openSession(connection.client, (done) => connection.client.shell(false, done));
  expect(await connection.openChannel(open)).toBeTruthy();
  connection.close();
  server.close();
});

test('nobody waits for the channel of a terminal', async () => {
  const server = await startScriptedServer({ channelLimit: 1 });
  const id = await open(server.port);
  const asked = performance.now();
  await expect(engine.detectOS(id)).rejects.toMatchObject({ code: 'no_further_channel' });
  expect(performance.now() - asked).toBeLessThan(5000);
  server.close();
});

test('a packet that hides how much was typed may be as long as that', async () => {
  let inside: ServerInside | undefined;
  const server = await startScriptedServer({
    meddle(protocol) {
      inside = protocol;
    },
  });
  const connection = await connect(server);
  const [ignore, length] = [2, 65_536];
  const message = Buffer.alloc(5 + length);
  message[0] = ignore;
  message.writeUInt32BE(length, 1);
  sendMessage(inside as ServerInside, message);
  expect(await runCommand(connection, 'anything')).toMatchObject({ exitCode: 0 });
  connection.close();
  server.close();
});

test('a command that reads nothing of its input still gives its channel back', async () => {
  const server = await startScriptedServer({ channelLimit: 1 });
  const connection = await connect(server);
  for (let time = 0; time < 3; time++) {
    expect(await runScript(connection, 'x'.repeat(3_000_000))).toMatchObject({ stdout: 'Scripted OS\n' });
  }
  connection.close();
  server.close();
});

test('a server that counts its window a little wrong loses nothing', async () => {
  let inside: ServerInside | undefined;
  const server = await startScriptedServer({
    run: () => {},
    meddle(protocol) {
      inside = protocol;
    },
  });
  const connection = await connect(server);
  const channel = await connection.exec('anything');
  // The last one goes half beyond the window.
  const packets = 99;
  for (let packet = 0; packet < packets; packet++) inside?.channelData(0, Buffer.alloc(32_000));
  await ping(connection.client);
  let received = 0;
  channel.on('data', (data: Buffer) => {
    received += data.length;
  });
  await vi.waitFor(() => expect(received).toBe(packets * 32_000));
  connection.close();
  server.close();
});

test('a server that closes a channel before it has begun anything is asked again', async () => {
  let opened = 0;
  const server = await startScriptedServer({
    meddle(protocol) {
      const confirm = protocol.channelOpenConfirm;
      protocol.channelOpenConfirm = (remote, ...rest) => {
        confirm.call(protocol, remote, ...rest);
        if (++opened < 3) protocol.channelClose(remote);
      };
    },
  });
  const connection = await connect(server);
  expect(await runCommand(connection, 'anything')).toMatchObject({ exitCode: 0 });
  expect(opened).toBe(3);
});

test('no command is ever started behind a restricted shell', async () => {
  const server = await startScriptedServer();
  const id = await open(server.port, { restrictedShell: true });
  await expect(engine.detectOS(id)).rejects.toThrow('Restricted shell sessions only support');
  server.close();
});
