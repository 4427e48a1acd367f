import { once } from 'node:events';
import type { ServerChannel } from 'ssh2';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { fuzzEngine } from '#lab/fuzz/fuzz-engine.ts';
import { watchTurns, worked } from '#lab/fuzz/longest-turn.ts';
import { createLabEngine, type HostConfig, labHost } from '#lab/lab-engine.ts';
import {
  newKey,
  type Script,
  type ScriptedServer,
  type ServerInside,
  sendMessage,
  startScriptedServer,
} from '#lab/scripted-server.ts';
import { openConnection } from './connection/connection.ts';
import { createPacketReader, encodePacket, type Field } from './sftp/packet.ts';
import { createTelnetProtocol } from './terminal/telnet-protocol.ts';
import { createTerminalModes } from './terminal/terminal-modes.ts';

const { engine, open, hostKey } = createLabEngine();

let neighbour: ScriptedServer;
let neighbourId: string;
beforeAll(async () => {
  neighbour = await startScriptedServer();
  neighbourId = await open(neighbour.port);
});
afterAll(async () => {
  await engine.close();
  neighbour.close();
});

/** Runs a server for one test, after which the neighbour's session must still work. */
async function beside(script: Script, work: (port: number) => Promise<void>): Promise<void> {
  const server = await startScriptedServer(script);
  try {
    await work(server.port);
  } finally {
    server.close();
  }
  expect(await engine.detectOS(neighbourId)).toBe('Scripted OS');
}

test.each(['host', 'jump host'])('a %s whose channels take no data is refused', (role) =>
  beside(
    {
      meddle(inside, connection) {
        connection.on('tcpip', (accept) => accept());
        const { channelOpenConfirm: confirm } = inside;
        inside.channelOpenConfirm = (remote, local, window) => confirm.call(inside, remote, local, window, 1);
      },
    },
    async (port) => {
      const knownHostPublicKey = await hostKey(port);
      const server = labHost(port, { knownHostPublicKey });
      const config = role === 'host' ? server : { ...labHost(neighbour.port), jumpHosts: [server] };
      expect(await engine.connect(config)).toMatchObject({
        ok: false,
        error: { details: { message: expect.stringContaining('takes no data') } },
      });
    },
  ),
);

const none = Buffer.alloc(0);
const withKey: Partial<HostConfig> = {
  authMethod: 'privateKey',
  password: null,
  privateKey: newKey(),
  // Enough for the offer of the key also on a busy machine.
  timeoutSec: 6,
};
test.each<[string, Field[], Partial<HostConfig>, string]>([
  ['accepts a key a hundred times', [none, none], withKey, 'ETIMEDOUT'],
  ['asks a hundred times', [none, none, none, 1, Buffer.from('Code:'), 0], {}, 'anybody could answer'],
  ['announces endless questions', [none, none, none, 4_000_000_000], {}, 'more questions than it asks'],
])('a server that %s at once gets one answer at most', async (_, fields, login, failure) => {
  let send = () => {};
  const script: Script = {
    meddle(inside) {
      const message = encodePacket(60, fields).subarray(4);
      send = () => {
        for (let time = 0; time < 100; time++) sendMessage(inside, message);
      };
    },
    judge(asked) {
      if (asked.method === 'none') asked.reject(['publickey', 'keyboard-interactive']);
      else if (logins++ === 0) send();
    },
  };
  let logins = 0;
  await beside(script, async (port) => {
    const config = labHost(port, { knownHostPublicKey: await hostKey(port), ...login });
    expect(JSON.stringify(await engine.connect(config))).toContain(failure);
    expect(logins).toBeLessThan(3);
  });
});

test('a server that lists more host keys is asked nothing about them', async () => {
  const asked: string[] = [];
  let inside: ServerInside | undefined;
  const meddle = (server: ServerInside) => {
    inside = server;
    const { GLOBAL_REQUEST: answer } = server._handlers;
    server._handlers.GLOBAL_REQUEST = (protocol, name, ...details) => {
      asked.push(name);
      answer(protocol, name, ...details);
    };
  };
  await beside({ meddle }, async (port) => {
    const id = await open(port);
    const key = encodePacket(0, [Buffer.from('ssh-ed25519'), Buffer.alloc(32, 1)]).subarray(5);
    const list = [encodePacket(80, [Buffer.from('hostkeys-00@openssh.com')]), encodePacket(0, [key])];
    sendMessage(inside as ServerInside, Buffer.concat(list.map((part) => part.subarray(4))));
    await engine.detectOS(id);
    expect(asked.filter((name) => name.includes('hostkeys'))).toEqual([]);
  });
});

test('a shell that says more than it may ends its session', async () => {
  const lazy = createLabEngine({ acknowledge: false });
  let inside: ServerInside | undefined;
  const meddle = (server: ServerInside) => {
    inside = server;
  };
  await beside({ meddle }, async (port) => {
    const id = await lazy.open(port);
    const ended = lazy.closed(id);
    for (let packet = 0; packet < 1000; packet++) inside?.channelData(0, Buffer.alloc(32_000, 'x'));
    expect(await ended).toMatchObject({ closeReason: 'transport-error' });
    expect(lazy.output(id).length).toBeLessThan(2_000_000);
  });
  await lazy.engine.close();
});

test('what a server says to a channel that can not be is heard by nobody', async () => {
  let inside: ServerInside | undefined;
  const meddle = (server: ServerInside) => {
    inside = server;
  };
  await beside({ meddle }, async (port) => {
    const id = await open(port);
    inside?.channelData(0xffffffff, Buffer.from('x'));
    expect(await engine.detectOS(id)).toBe('Scripted OS');
  });
});

test('a listener that fails over what a server says ends its channel alone', () =>
  beside({ run: (channel) => void channel.once('data', () => channel.write('x')) }, async (port) => {
    const server = labHost(port, { knownHostPublicKey: await hostKey(port) });
    const signal = AbortSignal.timeout(60_000);
    const connection = await openConnection([server], { signal, log() {}, ask: null, showBanner() {} });
    const told = vi.spyOn(console, 'error').mockImplementation(() => {});
    const channel = await connection.exec('anything');
    channel.on('data', () => {
      throw new Error('Nobody has thought of this.');
    });
    channel.write('Speak.');
    await once(channel, 'close');
    expect(told).toHaveBeenCalledOnce();
    told.mockRestore();
    expect(await connection.exec('more')).toBeTruthy();
    connection.close();
  }));

test('the name of a system is short, whatever the server says', () =>
  beside(
    {
      run(channel) {
        channel.write(`Welcome\n\x1eanswer\nSome\x1b[2J OS ${'x'.repeat(1000)}`);
        channel.exit(0);
        channel.end();
      },
    },
    async (port) => {
      expect(await engine.detectOS(await open(port))).toMatch(/^Some\[2J OS x{60,70}$/);
    },
  ));

test.each<[string, string, (id: string) => Promise<unknown>, string]>([
  ['sessions', 'x\n'.repeat(2_000_000), (id) => engine.listTmuxSessions(id), 'more than fits'],
  ['services', `\0${'*'.repeat(100_000)}`, (id) => engine.getSystemdOverview(id, true), ''],
])('a list of %s that is made to be slow holds up nobody', (_, list, ask, failure) => {
  let said = 'systemd 257\0/run/systemd/system\0SystemState=running\0';
  const run = (channel: ServerChannel) => {
    channel.stderr.write('\x1eanswer\n');
    channel.write(`\x1eanswer\n${said}`, () => {
      channel.exit(0);
      channel.end();
    });
  };
  return beside({ run }, async (port) => {
    const id = await open(port);
    await engine.getSystemdOverview(id);
    said = list;
    const longestTurn = watchTurns();
    const told = ask(id).then(
      () => '',
      (error) => error.message,
    );
    expect(await told).toContain(failure);
    expect(longestTurn()).toBeLessThan(1000);
  });
});

test('of tmux sessions without end only the newest reach the page', () => {
  const lines = Array.from({ length: 5000 }, (_, n) => `$${n}:1:0:${n}:${n}::name ${n}:/`);
  const run = (channel: ServerChannel) => {
    channel.stderr.write('\x1eanswer\n');
    channel.write(`\x1eanswer\n/bin/tmux\ntmux 3\n\n${lines.join('\n')}`, () => {
      channel.exit(0);
      channel.end();
    });
  };
  return beside({ run }, async (port) => {
    const { sessions } = await engine.listTmuxSessions(await open(port));
    expect(sessions.length).toBeLessThan(500);
    expect(sessions).toContainEqual(expect.objectContaining({ name: 'name 4999' }));
  });
});

const answer = { version: 2, status: 101, handle: 102, name: 104 } as const;

/** Each answer of the folder's holds these names; it may have any number of them. */
const folderOf =
  (names: string[], answers: number, ignores = (_type: number) => false) =>
  (channel: ServerChannel) => {
    const text = (value: string) => Buffer.from(value);
    const reply = (type: number, ...fields: Field[]) => channel.write(encodePacket(type, fields));
    const list = (id: number, entries: string[]) =>
      reply(answer.name, id, entries.length, ...entries.flatMap((name) => [text(name), text(''), 0]));
    const read = createPacketReader((packet) => {
      const id = packet.length > 5 ? packet.readUInt32BE(1) : 0;
      if (ignores(packet[0] ?? 0)) return;
      if (packet[0] === 1) reply(answer.version, 3);
      else if (packet[0] === 16) list(id, ['/folder']);
      else if (packet[0] === 11) reply(answer.handle, id, text('h'));
      else if (packet[0] === 12 && answers-- > 0) list(id, names);
      else if (packet[0] === 12) reply(answer.status, id, 1);
      else reply(answer.status, id, 4);
    });
    channel.on('data', read);
  };

test('a folder without end is given up', () =>
  beside({ run: folderOf(Array(5000).fill('x'), Number.POSITIVE_INFINITY) }, async (port) => {
    const id = await open(port, { notificationPurpose: 'sftp' });
    await expect(engine.listSFTPDirectory(id, '/folder')).rejects.toThrow('more than can be shown');
  }));

test('a folder whose end is told by an empty answer is complete', () =>
  beside({ run: folderOf([], Number.POSITIVE_INFINITY) }, async (port) => {
    const id = await open(port, { notificationPurpose: 'sftp' });
    expect(await engine.listSFTPDirectory(id, '/folder')).toMatchObject({ entries: [] });
  }));

test.each([
  ['a greeting', 1],
  ['the opening of a folder', 11],
])('files that fall silent over %s are given up, and are there again once they answer', async (_, type) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'], shouldAdvanceTime: true });
  const asked = Promise.withResolvers<void>();
  const ignored = new Set([type]);
  const run = folderOf(['fine'], 1, (each) => {
    if (ignored.has(each)) asked.resolve();
    return ignored.has(each);
  });
  try {
    await beside({ run }, async (port) => {
      const id = await open(port, { notificationPurpose: 'sftp' });
      const givenUp = expect(engine.listSFTPDirectory(id, '/folder')).rejects.toThrow('Timed out');
      await asked.promise;
      await vi.advanceTimersByTimeAsync(31_000);
      await givenUp;
      ignored.clear();
      const { entries } = await engine.listSFTPDirectory(id, '/folder');
      expect(entries).toMatchObject([{ name: 'fine' }]);
    });
  } finally {
    vi.useRealTimers();
  }
});

test('what a folder holds never lies outside of it', () =>
  beside({ run: folderOf(['../../etc/x', '..', '/etc', 'a\0b', '', 'fine'], 1) }, async (port) => {
    const id = await open(port, { notificationPurpose: 'sftp' });
    const { entries } = await engine.listSFTPDirectory(id, '/folder');
    expect(entries).toMatchObject([{ name: 'fine', path: '/folder/fine' }]);
  }));

test('whatever servers say, the host lives and forgets it', async () => {
  const { uncaught } = await fuzzEngine({ seed: 1, milliseconds: 3000, atATime: 8 });
  expect(uncaught).toEqual([]);
});

test('a server that pours out commands without end slows no other session', async () => {
  const answers: Buffer[] = [];
  const telnet = createTelnetProtocol({ cols: 80, rows: 24 }, (answer) => answers.push(answer));
  const modes = createTerminalModes();
  const started = worked();
  telnet.receive(Buffer.of(255, 250, 24, 1));
  modes.follow('\x1b[?');
  for (let packet = 0; packet < 2000; packet++) {
    expect(telnet.receive(Buffer.alloc(10_000, '9'))).toHaveLength(0);
    modes.follow('9'.repeat(10_000));
  }
  expect(worked() - started).toBeLessThan(2000);
  // A doubled escape, also over two packets, belongs to the details.
  telnet.receive(Buffer.of(255));
  expect(telnet.receive(Buffer.of(255, 240, 255, 240, 104, 105)).toString()).toBe('hi');
  modes.follow('\x1b[?2004h');
  expect(modes.toString()).toBe('\x1b[?2004h');
});
