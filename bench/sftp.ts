import { execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { chmod } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { type Lab, openLab } from '../lab/lab.ts';
import { createLabEngine } from '../modules/velmora-ssh/lab-session.ts';

const run = promisify(execFile);
const megabytes = 512;
const rounds = 5;

type Row = {
  what: string;
  ours: number;
  yardstick: number;
  unit: string;
  bar: number;
  better: 'higher' | 'lower';
};

/** Transfers against OpenSSH's `sftp`, turn by turn, and what a keystroke feels of them. */
export async function rows(): Promise<Row[]> {
  // In memory, where there is room: the disk would be measured instead.
  if (existsSync('/dev/shm')) process.env.TMPDIR = '/dev/shm';
  const lab = await openLab();
  const { engine, open } = createLabEngine();
  try {
    const near = await lab.start('sshd');
    const far = await lab.start('delay');
    const file = `${lab.folder}/home/file`;
    await run('sh', ['-c', `head -c ${megabytes}M /dev/urandom > ${file} && chown 4242:4242 ${file}`]);

    const results: Row[] = [];
    for (const [line, port] of [
      ['', near],
      [' over a 40 ms round trip', far],
    ] as const) {
      const id = await open(port, { notificationPurpose: 'sftp' });
      const sftp = await startSFTP(lab, port);
      const local = `${lab.folder}/local`;
      const down = await compare(
        () => engine.downloadSFTPFile(id, '~/file', `file://${local}`),
        () => sftp.run(`get file ${local}-sftp`),
      );
      results.push({
        what: `SFTP download${line}`,
        ...down,
        unit: 'MB/s',
        bar: line ? 3 : 1,
        better: 'higher',
      });
      const up = await compare(
        () => engine.uploadSFTPFile(id, `file://${local}`, '~/uploaded'),
        () => sftp.run(`put ${local} uploaded-sftp`),
      );
      results.push({ what: `SFTP upload${line}`, ...up, unit: 'MB/s', bar: 0.6, better: 'higher' });
      sftp.stop();
      await engine.disconnect(id);
    }
    return [...results, ...(await measureKeystrokes())];
  } finally {
    await engine.close();
    await lab.close();
  }

  async function measureKeystrokes(): Promise<Row[]> {
    const id = await open(await lab.start('sshd'));
    const other = await open(await lab.start('sshd'));
    await engine.write(id, 'stty -icanon; cat > /dev/null\n');
    await new Promise((resolve) => setTimeout(resolve, 500));
    const results: Row[] = [];
    for (const [what, session] of [
      ['the same', id],
      ['another', other],
    ] as const) {
      let transferring = true;
      const transfer = async () => {
        while (transferring) await engine.downloadSFTPFile(session, '~/file', `file://${lab.folder}/local`);
      };
      const running = transfer();
      const times: number[] = [];
      for (let key = 0; key < 500; key++) {
        await new Promise((resolve) => setTimeout(resolve, 5));
        const echo = new Promise<void>((resolve) => {
          const unlisten = engine.listen('onData', ({ sessionId }) => {
            if (sessionId !== id) return;
            unlisten();
            resolve();
          });
        });
        const start = performance.now();
        await engine.write(id, 'x');
        await echo;
        times.push(performance.now() - start);
      }
      transferring = false;
      await running;
      times.sort((first, second) => first - second);
      results.push({
        what: `Keystroke beside a download over ${what} connection, 99 of 100`,
        ours: times[Math.floor(times.length * 0.99)] as number,
        yardstick: 16,
        unit: 'ms',
        bar: 1,
        better: 'lower',
      });
    }
    return results;
  }
}

/** Megabytes a second of the round with the median ratio. */
async function compare(ours: () => Promise<unknown>, yardstick: () => Promise<unknown>) {
  const speeds: { ours: number; yardstick: number }[] = [];
  for (let round = 0; round < rounds; round++) {
    speeds.push({ ours: await speedOf(ours), yardstick: await speedOf(yardstick) });
  }
  speeds.sort((first, second) => first.ours / first.yardstick - second.ours / second.yardstick);
  return speeds[rounds >> 1] as (typeof speeds)[number];
}

async function speedOf(transfer: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await transfer();
  return (megabytes * 1.048576) / ((performance.now() - start) / 1000);
}

/** One login for all rounds, as ours. */
async function startSFTP(lab: Lab, port: string) {
  const key = `${lab.folder}/keys/ed25519`;
  await chmod(key, 0o600);
  const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
  const program = spawn(
    'sftp',
    ['-q', '-P', port, '-i', key, ...options.flatMap((option) => ['-o', option]), 'tester@127.0.0.1'],
    { stdio: ['pipe', 'pipe', 'inherit'] },
  );
  const lines = createInterface(program.stdout)[Symbol.asyncIterator]();
  const command = async (line: string) => {
    program.stdin.write(`${line}\n!echo done\n`);
    while ((await lines.next()).value !== 'done');
  };
  await command('pwd');
  return { run: command, stop: () => program.stdin.end() };
}
