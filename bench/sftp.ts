/*
 * Times listings, transfers and terminal echo of the app's engine against OpenSSH's `sftp` and
 * `ssh` on one lab server, and returns a row with a bar for each comparison. The files are
 * prepared once, then the helpers run one after another, as they share the lab's folder and the
 * machine. Each helper opens its own connections, alternates ours with the yardstick so that a
 * change in the machine's load touches both, and closes them before the next begins. A middle
 * round is reported, except for keystrokes, where nearly the slowest one counts.
 */
import { execFile, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { chromium } from '@playwright/test';
import { startApp } from '#e2e/app.ts';
import { button } from '#e2e/controls.ts';
import { findChromium } from '#e2e/find-chromium.ts';
import { addHost, trustServer } from '#e2e/open-shell.ts';
import { type Lab, openLab } from '#lab/lab.ts';
import { createLabEngine } from '#lab/lab-engine.ts';
import { orderEntries } from '#sftp/entries/order-entries.ts';
import { median, type Row } from './row.ts';

/**
 * Rejects when a command exits with an error, so a failed preparation ends the bench instead of
 * giving figures.
 */
const run = promisify(execFile);
/**
 * As `head` counts them, 1,048,576 bytes each; speedOf converts them to decimal megabytes.
 */
const megabytes = 512;
/**
 * Odd, so that `rounds >> 1` is the true middle: index 2 of 5.
 */
const rounds = 5;

/** Transfers against OpenSSH's `sftp`, turn by turn, and what a keystroke feels of them. */
export async function rows(): Promise<Row[]> {
  // In memory, where there is room: the disk would be measured instead.
  if (existsSync('/dev/shm')) process.env.TMPDIR = '/dev/shm';
  const lab = await openLab();
  const lines = [
    // A fifth of its time goes into collecting the buffers that each byte passes through.
    { port: await lab.start('sshd'), line: '', download: 0.85 },
    { port: await lab.start('delay'), line: ' over a 40 ms round trip', download: 3 },
  ];
  const file = `${lab.folder}/home/file`;
  // Random bytes leave compression nothing to gain on the way.
  await run('sh', ['-c', `head -c ${megabytes}M /dev/urandom > ${file} && chown 4242:4242 ${file}`]);
  // 512 / 10 is cut to 51, so ten of these make 510 megabytes, about as much as the one file that
  // `sftp` fetches in compareKeystrokes.
  await run('sh', ['-c', `head -c ${Math.floor(megabytes / 10)}M ${file} > ${lab.folder}/home/tenth`]);
  // OpenSSH refuses a private key that other users may read.
  await chmod(`${lab.folder}/keys/ed25519`, 0o600);
  try {
    // Called once for both lines, since its `mkdir` would fail a second time. The rows of the
    // transfers are added to the array it returns.
    const results = await compareListings(lab, lines);
    for (const { port, line, download } of lines) {
      const speeds = await compareTransfers(lab, port);
      const rest = { unit: 'MB/s', better: 'higher' } as const;
      results.push({ what: `SFTP download${line}`, ...speeds.download, bar: download, ...rest });
      results.push({ what: `SFTP upload${line}`, ...speeds.upload, bar: 0.6, ...rest });
    }
    // The line without the delay serves the last two comparisons.
    const { port } = lines[0] as (typeof lines)[number];
    return [...results, await compareSmallFiles(lab, port), await compareKeystrokes(lab, port)];
  } finally {
    await lab.close();
  }
}

/** A folder of many files, from the request to all that the app shows of them. */
async function compareListings(lab: Lab, lines: { port: string; line: string }[]): Promise<Row[]> {
  const files = 10_000;
  const folder = `${lab.folder}/home/many`;
  // The names run from "file 1.log" to "file 10000.log". They hold a space, so they reach `xargs`
  // parted by null bytes. `%g` would write a million as 1e+06, so the count has to stay below
  // that.
  await run('sh', [
    '-c',
    `mkdir ${folder} && cd ${folder} && seq -f 'file %g.log' ${files} | tr '\\n' '\\0' | xargs -0 touch`,
  ]);
  const results: Row[] = [];
  for (const { port, line } of lines) {
    const { engine, open } = createLabEngine();
    const id = await open(port, { notificationPurpose: 'sftp' });
    const sftp = startSFTP(lab, port);
    const times = { ours: [] as number[], yardstick: [] as number[] };
    for (let round = 0; round < rounds; round++) {
      times.ours.push(
        await timeOf(async () => {
          // Ordering belongs to the measured time, because `ls -l` sorts by name as well. The
          // count keeps a partial listing from passing as a fast one.
          const listing = await engine.listSFTPDirectory(id, '~/many');
          if ((await orderEntries(listing.entries)).length !== files) throw new Error('Files are missing.');
        }),
      );
      times.yardstick.push(await timeOf(() => sftp.run('ls -l many')));
    }
    await sftp.stop();
    await engine.close();
    results.push({
      what: `SFTP list of 10,000 files${line}`,
      ours: median(times.ours),
      yardstick: median(times.yardstick),
      unit: 'ms',
      bar: 2,
      better: 'lower',
    });
  }
  return results;
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function compareTransfers(lab: Lab, port: string) {
  const { engine, open } = createLabEngine();
  const id = await open(port, { notificationPurpose: 'sftp' });
  const sftp = startSFTP(lab, port);
  // Returns once `sftp` has logged in, so that its first download isn't charged with the login;
  // ours is already open.
  await sftp.run('pwd');
  const local = `${lab.folder}/local`;
  const download = await compare(
    () => engine.downloadSFTPFileWithProgress(id, 'download', '~/file', `file://${local}`),
    () => sftp.run(`get file ${local}-sftp`),
  );
  // Has to follow the download: both sides send the local file which that one left behind.
  const upload = await compare(
    () => engine.uploadSFTPFileWithProgress(id, 'upload', `file://${local}`, '~/uploaded'),
    () => sftp.run(`put ${local} uploaded-sftp`),
  );
  await sftp.stop();
  await engine.close();
  return { download, upload };
}

/** Megabytes a second, of the round with the median ratio. */
async function compare(ours: () => Promise<unknown>, yardstick: () => Promise<unknown>) {
  const speeds: { ours: number; yardstick: number }[] = [];
  for (let round = 0; round < rounds; round++) {
    speeds.push({ ours: await speedOf(ours), yardstick: await speedOf(yardstick) });
  }
  // Sorting by ratio keeps the two speeds of a round together. With ratios 0.7, 0.9, 0.8, 1.0 and
  // 0.85 the round with 0.85 is returned; separate medians could come from two different rounds.
  speeds.sort((first, second) => first.ours / first.yardstick - second.ours / second.yardstick);
  return speeds[rounds >> 1] as (typeof speeds)[number];
}

async function speedOf(transfer: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await transfer();
  // 512 × 1.048576 is 536.9 MB, so a transfer of 2 s gives 268 MB/s.
  return (megabytes * 1.048576) / ((performance.now() - start) / 1000);
}

/** From the user's choice until the page says that all have arrived. */
async function compareSmallFiles(lab: Lab, port: string): Promise<Row> {
  const files = Array.from({ length: 1500 }, (_, index) => `${lab.folder}/small/${index}.txt`);
  await mkdir(`${lab.folder}/small`);
  for (const path of files) await writeFile(path, randomBytes(2000));
  // `rm` fails when no file matches, so a round in which nothing arrived ends the bench.
  const removeArrived = () => run('sh', ['-c', `rm ${lab.folder}/home/*.txt`]);
  const app = await startApp();
  const browser = await chromium.launch({ executablePath: findChromium() });
  const sftp = startSFTP(lab, port);
  const times = { ours: [] as number[], yardstick: [] as number[] };
  try {
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
    await page.goto(app.address);
    await addHost(page, port);
    await button(page, 'More actions for Lab').click();
    await button(page, /SFTP/).click();
    await trustServer(page);
    const arrived = page.getByText(`Uploaded ${files.length} files.`);
    for (let round = 0; round < 3; round++) {
      // Waiting starts before the click, or the event could pass unseen.
      const choosing = page.waitForEvent('filechooser');
      await button(page, 'Upload files').click();
      const chooser = await choosing;
      times.ours.push(
        await timeOf(async () => {
          await chooser.setFiles(files);
          await arrived.waitFor({ timeout: 300_000 });
        }),
      );
      await removeArrived();
      times.yardstick.push(await timeOf(() => sftp.run(`put ${lab.folder}/small/*`)));
      await removeArrived();
      // The message of this round must be gone, or the next round would find it at once and
      // measure almost nothing.
      await arrived.waitFor({ state: 'hidden' });
    }
  } finally {
    await sftp.stop();
    await browser.close();
    await app.stop();
  }
  return {
    what: 'SFTP upload of 1,500 small files',
    ours: median(times.ours) / 1000,
    yardstick: median(times.yardstick) / 1000,
    unit: 's',
    bar: 10,
    better: 'lower',
  };
}

/** Terminal and downloads share a connection, here and there: ten of ours, one of `sftp`. */
async function compareKeystrokes(lab: Lab, port: string): Promise<Row> {
  // `ssh` opens this socket as the master, and the `sftp` started with the same path joins its
  // connection instead of making one.
  const sharing = ['-o', `ControlPath=${lab.folder}/shared`];
  // `-tt` forces a terminal although the input is a pipe; without one there would be no echo to
  // wait for.
  const ssh = spawn(
    'ssh',
    ['-tt', '-p', port, ...sshOptions(lab), ...sharing, '-o', 'ControlMaster=yes', 'tester@127.0.0.1', quiet],
    { stdio: ['pipe', 'pipe', 'inherit'] },
  );
  const { engine, open } = createLabEngine();
  const id = await open(port);
  await engine.write(id, `${quiet}\n`);
  // Gives both shells time to start `cat` and print what they have to say, which would otherwise
  // count as an echo, and the master time to open its socket.
  await new Promise((resolve) => setTimeout(resolve, 2000));
  const sftp = startSFTP(lab, port, sharing);

  const times = { ours: [] as number[], yardstick: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    // Any output is taken for the echo. That holds because `cat` discards what it reads, which
    // leaves the terminal's own echo. The listener is set before the key is sent, so a quick
    // answer isn't missed.
    const typeHere = async () => {
      const echo = Promise.withResolvers<void>();
      const unlisten = engine.listen('onData', () => echo.resolve());
      await engine.write(id, 'x');
      await echo.promise;
      unlisten();
    };
    const typeThere = async () => {
      ssh.stdin.write('x');
      await once(ssh.stdout, 'data');
    };
    const local = `${lab.folder}/local`;
    const download = () =>
      Promise.all(
        Array.from({ length: 10 }, (_, index) =>
          engine.downloadSFTPFileWithProgress(id, `${index}`, '~/tenth', `file://${local}-${index}`),
        ),
      );
    times.ours.push(...(await typeDuring(download, typeHere)));
    times.yardstick.push(...(await typeDuring(() => sftp.run(`get file ${local}`), typeThere)));
  }
  await sftp.stop();
  ssh.kill();
  await engine.close();
  // Sorts in place and takes the value at 99 %: of 300 times it is index 297, with two slower ones
  // left out. Up to 100 times it is the slowest, and with none it is undefined, which becomes 0
  // below.
  const slowest = (all: number[]) =>
    all.sort((first, second) => first - second)[Math.floor(all.length * 0.99)];
  // The yardstick never falls below 16 ms: with 12 ms for ours and 8 ms for `ssh` the ratio is 12
  // / 16 = 0.75, not 1.5.
  return {
    what: 'Keystroke to echo beside ten downloads, 99 % (16 ms, or as ssh)',
    ours: slowest(times.ours) ?? 0,
    yardstick: Math.max(16, slowest(times.yardstick) ?? 0),
    unit: 'ms',
    bar: 1,
    better: 'lower',
  };
}

/** Shows each key and nothing else. */
const quiet = 'stty -icanon; exec cat > /dev/null';

/**
 * Types one key after another for as long as the transfer runs, and returns the time of each echo.
 * A key is sent only after the echo of the one before, so no two overlap.
 */
async function typeDuring(transfer: () => Promise<unknown>, type: () => Promise<void>): Promise<number[]> {
  let isRunning = true;
  const transferring = transfer().finally(() => {
    isRunning = false;
  });
  const times: number[] = [];
  while (isRunning) {
    const start = performance.now();
    await type();
    times.push(performance.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
  await transferring;
  return times;
}

/**
 * The server's key is accepted without a question, which nobody could answer on a pipe, and is
 * recorded nowhere.
 */
const sshOptions = (lab: Lab): string[] => [
  ...['-i', `${lab.folder}/keys/ed25519`, '-o', 'LogLevel=QUIET'],
  ...['-o', 'StrictHostKeyChecking=no', '-o', 'UserKnownHostsFile=/dev/null'],
];

/** One login for all rounds, as ours. */
function startSFTP(lab: Lab, port: string, options: string[] = []) {
  const args = ['-q', '-P', port, ...sshOptions(lab), ...options, 'tester@127.0.0.1'];
  const program = spawn('sftp', args, { stdio: ['pipe', 'pipe', 'inherit'] });
  // One iterator for the program's whole life: lines it has read ahead stay available to the next
  // command.
  const lines = createInterface(program.stdout)[Symbol.asyncIterator]();
  return {
    async run(command: string) {
      // `sftp` takes its commands in order, so the local `echo` runs only when the one before it
      // has ended. Runs mustn't overlap, as they share these lines.
      program.stdin.write(`${command}\n!echo done\n`);
      // The whole line has to match, so a file name containing "done" doesn't end the wait.
      while ((await lines.next()).value !== 'done');
    },
    async stop() {
      // The end of its input makes `sftp` quit.
      program.stdin.end();
      await once(program, 'exit');
    },
  };
}
