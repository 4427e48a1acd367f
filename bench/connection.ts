/*
 * Times a login and single keystrokes through the linked host and through the `ssh` command, on
 * the same lab server. `openOurs` and `openSSH` both give a `Shell`, so that one loop can measure
 * the two in the same way. The login to our side needs the server's key, which `trustedConnect`
 * fetches once beforehand. The memory of idle sessions is measured by a separate script.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { chmod } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { type Lab, openLab } from '#lab/lab.ts';
import { labHost } from '#lab/lab-engine.ts';
import type { HostConnection } from '#platform/host-connection.ts';
import { openLinkedHost } from './linked-host.ts';
import { median, type Row } from './row.ts';

const rounds = 15;
const keysEachRound = 20;

/** A login and a keystroke as the page has them, against the `ssh` command on the same server. */
export async function rows(): Promise<Row[]> {
  const lab = await openLab();
  const host = await openLinkedHost();
  try {
    const port = await lab.start('sshd');
    const connect = await trustedConnect(host.connection, port);
    const ours = { connect: [] as number[], echo: [] as number[] };
    const ssh = { connect: [] as number[], echo: [] as number[] };
    for (let round = 0; round < rounds; round++) {
      // The two take turns within each round, so that a change in the load of the machine meets
      // both.
      for (const [times, open] of [
        [ours, () => openOurs(host.connection, connect)],
        [ssh, () => openSSH(lab, port)],
      ] as const) {
        const start = performance.now();
        const shell = await open();
        times.connect.push(performance.now() - start);
        // With `cat` reading, the terminal itself echoes the keys, and the shell's line editor
        // adds no work. `type` returns at the first output, so the pause lets the rest pass, which
        // would otherwise be taken for the echo of the first key.
        await shell.type('cat > /dev/null\n');
        await pause(100);
        for (let key = 0; key < keysEachRound; key++) {
          await pause(10);
          const pressed = performance.now();
          await shell.type('x');
          times.echo.push(performance.now() - pressed);
        }
        await shell.close();
      }
    }
    // It runs in a process of its own, so the memory of this bench isn't part of the figure. All
    // it prints must be one number.
    const { stdout } = await promisify(execFile)(process.execPath, [
      fileURLToPath(new URL('./idle-sessions.ts', import.meta.url)),
      port,
    ]);
    return [
      {
        what: 'Connect to prompt',
        ours: median(ours.connect),
        yardstick: median(ssh.connect),
        unit: 'ms',
        bar: 1,
        better: 'lower',
      },
      {
        what: 'Keystroke to its echo in the page, against ssh and 2 ms',
        ours: median(ours.echo),
        yardstick: median(ssh.echo) + 2,
        unit: 'ms',
        bar: 1,
        better: 'lower',
      },
      {
        what: 'Memory of the host with 20 idle sessions',
        ours: Number(stdout),
        yardstick: 250,
        unit: 'MB',
        bar: 1,
        better: 'lower',
      },
    ];
  } finally {
    await host.close();
    await lab.close();
  }
}

/**
 * `type` takes any output for the answer to its text, so the next call has to wait for the one
 * before.
 */
interface Shell {
  /** Resolves with the next output. */
  type(text: string): Promise<void>;
  close(): Promise<unknown>;
}

/**
 * The first connection is meant to fail: the error for an unknown key carries the key, which then
 * goes into the config. A success or another error throws, as there would be no key to take.
 */
async function trustedConnect(host: HostConnection, port: string) {
  const first = await host.call('VelmoraSSH', 'connect', [labHost(port)]);
  if (first.ok || first.error.code !== 'ssh_host_key_unknown') throw new Error('The server showed no key.');
  return labHost(port, { knownHostPublicKey: first.error.details.publicKey });
}

async function openOurs(host: HostConnection, config: ReturnType<typeof labHost>): Promise<Shell> {
  // The listener calls whatever function `heard` holds at that moment. First it waits for a `$`,
  // later each `type` puts in its own. It is set before `connect`, so that a prompt which comes
  // before the result isn't lost.
  let heard = (_text: string) => {};
  const unlisten = host.listen('VelmoraSSH', 'onData', ({ sessionId, data }) => {
    void host.call('VelmoraSSH', 'acknowledgeOutput', [sessionId, data.length]);
    heard(data);
  });
  const prompt = new Promise<void>((resolve) => {
    heard = (text) => text.includes('$') && resolve();
  });
  const result = await host.call('VelmoraSSH', 'connect', [config]);
  if (!result.ok) throw new Error(result.error.message);
  const { id } = result.session;
  await prompt;
  return {
    type: (text) =>
      new Promise((resolve) => {
        heard = () => resolve();
        void host.call('VelmoraSSH', 'write', [id, text]);
      }),
    // The listener is taken off even if the call fails, so that none is left over for the next
    // round.
    close: () => host.call('VelmoraSSH', 'disconnect', [id]).finally(unlisten),
  };
}

/**
 * `-tt` forces a terminal although the input is a pipe. Without it there would be no echo to time.
 * The options keep `ssh` from asking about the server's key.
 */
async function openSSH(lab: Lab, port: string): Promise<Shell> {
  const key = `${lab.folder}/keys/ed25519`;
  await chmod(key, 0o600);
  const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
  const program: ChildProcess = spawn(
    'ssh',
    ['-tt', '-p', port, '-i', key, ...options.flatMap((option) => ['-o', option]), 'tester@127.0.0.1'],
    { stdio: ['pipe', 'pipe', 'inherit'] },
  );
  let heard = (_text: string) => {};
  // The arrow function looks up `heard` at each output. Passing `heard` itself would fix the
  // first, empty function.
  program.stdout?.setEncoding('utf8').on('data', (text) => heard(text));
  await new Promise<void>((resolve) => {
    heard = (text) => text.includes('$') && resolve();
  });
  return {
    type: (text) =>
      new Promise((resolve) => {
        heard = () => resolve();
        program.stdin?.write(text);
      }),
    // Only sends the signal and doesn't wait for the program to end.
    close: async () => program.kill(),
  };
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));
