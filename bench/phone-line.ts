/*
 * Measures what a page behind a slow line costs in bytes and waiting. The host runs in this
 * process, and every page reaches it through the line, whose counter is read before and after each
 * piece of work. The measurements share one host and run strictly in turn, since parallel ones
 * would mix their bytes. Hosted calls go to the page opened last, so each step opens its page
 * before it calls. The sessions of the last two steps need the host entry saved between them and
 * the typing.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { deflateSync } from 'node:zlib';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { replaceHosts } from '#core/hosts/synced-hosts.ts';
import { exampleHosts } from '#lab/example-library.ts';
import { openLab } from '#lab/lab.ts';
import { labHost } from '#lab/lab-engine.ts';
import { hostedCall, sendHostedCallsTo } from '#platform/hosted-call.ts';
import { connectToHost, type LinkedHost } from '#platform/link/connect-to-host.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import type { SFTPTransfer } from '#session/sftp-transfer.ts';
import { serveLink } from './linked-host.ts';
import type { Row } from './row.ts';
import { type SlowLine, startSlowLine } from './slow-line.ts';

const scrollback = 50_000;
const idleTerminals = 20;
/**
 * Together 1,200,000 bytes of content.
 */
const [photos, photoSize] = [600, 2000];

// As the page's build has them.
const sessionCommand = (name: string) => hostedCall('session/commands/session-commands.host.ts', name);
const listHosts = hostedCall('core/hosts/host-summaries.host.ts', 'listHostSummaries');

/** What a page behind a slow line takes of it, and how long its user waits. */
export async function rows(): Promise<Row[]> {
  const lab = await openLab();
  const host = await serveLink();
  // Pages connect to the line's port, and the line leads on to the host's.
  const line = await startSlowLine(Number(new URL(host.url).port));
  const openPage = async () => {
    const page = await connectToHost({ url: `ws://127.0.0.1:${line.port}` });
    page.listen('VelmoraSSH', 'onData', ({ sessionId, data }) => {
      void page.call('VelmoraSSH', 'acknowledgeOutput', [sessionId, data.length]).catch(() => {});
    });
    // From here on this page carries the hosted calls, in place of the one before.
    sendHostedCallsTo(page);
    return page;
  };
  const row = (what: string, ours: number, yardstick: number, unit: string, bar = 1): Row => ({
    what,
    ours,
    yardstick,
    unit,
    bar,
    better: 'lower',
  });
  try {
    const port = await lab.start('sshd');
    const list = await carriedByList(await openPage(), line);
    const log = await loadLog(openPage, line, port);
    const echo = await typeBesideWork(await openPage(), port);
    // Goes over the page that the typing used, as no newer one is open yet.
    await saveLab(port);
    const uploads = await carriedByUploads(await openPage(), line);
    const idle = await carriedByIdle(await openPage(), line);
    return [
      row('Back to the list of 5,000 hosts, nothing changed', list / 1000, 10, 'kB'),
      row('The last screen of 50,000 lines, loaded anew', log.seconds, 3, 's'),
      row('All of them, against their packed bytes', log.carried / 1000, log.packed / 1000, 'kB', 1.5),
      row('A key beside ten uploads and a flood, 95 %', echo, 300, 'ms'),
      row('600 uploads of 2 kB, to the page', uploads / 1000, 3000, 'kB'),
      row('20 idle terminals, each second', idle / 1000, 1, 'kB'),
    ];
  } finally {
    // The line goes before the host behind it.
    line.close();
    await host.close();
    await lab.close();
  }
}

/**
 * Only the second listing is counted. The first brings the whole list to the page, so the
 * difference shows what asking again costs when nothing has changed.
 */
async function carriedByList(page: LinkedHost, line: SlowLine): Promise<number> {
  const database = await openVelmoraDatabase();
  await database.transaction((handle) => replaceHosts(handle, exampleHosts(5000)));
  await listHosts();
  const before = line.carried();
  await listHosts();
  page.close();
  return line.carried() - before;
}

async function loadLog(openPage: () => Promise<LinkedHost>, line: SlowLine, port: string) {
  const first = await openPage();
  const [id = ''] = await openTerminals(first, port, 1);
  // Filling the terminal is not part of the measurement, so the line is free for it and slow again
  // before the clock starts.
  line.isFree = true;
  // Listening starts before the command is sent, so the mark cannot pass unheard.
  const ended = outputWith(first, id, 'the end');
  const fill = `seq -f '%.0f a line of a log that somebody may want to read' ${scrollback}; echo the "end"\n`;
  await first.call('VelmoraSSH', 'write', [id, fill]);
  await ended;
  line.isFree = false;
  // Both are read before the page connects, so the cost of connecting is included.
  const before = line.carried();
  const began = performance.now();
  const page = await openPage();
  const shown = new Promise<string>((resolve) =>
    page.listen('VelmoraSSH', 'onScreen', ({ text }) => resolve(text)),
  );
  await page.call('VelmoraSSH', 'showScreen', ['screen 0']);
  const screen = await shown;
  // The wait ends with the visible screen. The bytes go on counting through the lines above it,
  // which are fetched next.
  const seconds = (performance.now() - began) / 1000;
  const above = await page.call('VelmoraSSH', 'readLinesAbove', ['screen 0']);
  // Screen and lines are packed as one text, the least that could reasonably be sent. With a bar
  // of 1.5, a log that packs to 300 kB may cost 450.
  const packed = deflateSync(above + screen).length;
  await page.call('VelmoraSSH', 'disconnect', [id]);
  return { seconds, packed, carried: line.carried() - before };
}

async function typeBesideWork(page: LinkedHost, port: string): Promise<number> {
  const [typed = '', flooding = ''] = await openTerminals(page, port, 2);
  await page.call('VelmoraSSH', 'write', [typed, 'stty -icanon; exec cat >/dev/null\n']);
  // A log whose lines pack badly.
  await page.call('VelmoraSSH', 'write', [flooding, 'base64 /dev/urandom\n']);
  const folder = page.facts.get().cacheDirectory;
  // 65,536 bytes are the most that getRandomValues fills in one call. Random content cannot be
  // made smaller by packing.
  const photo = crypto.getRandomValues(new Uint8Array(65_536));
  let isDone = false;
  // Each of the ten loops writes its next piece when the last is answered, so ten writes are under
  // way until isDone is set.
  const uploads = Array.from({ length: 10 }, async (_, index) => {
    while (!isDone) await page.call('files', 'writeBytes', [`${folder}/photo-${index}`, photo]);
  });
  await pause(5000);
  const times: number[] = [];
  while (times.length < 100) {
    const pressed = performance.now();
    // One key at a time: the echo is awaited before the next, and its listener is in place before
    // the key is sent.
    const echo = outputWith(page, typed, 'x');
    void page.call('VelmoraSSH', 'write', [typed, 'x']);
    await echo;
    times.push(performance.now() - pressed);
    await pause(50);
  }
  // Set before the uploads are awaited, or their loops would never end. Each still finishes the
  // write it has begun.
  isDone = true;
  for (const id of [typed, flooding]) await page.call('VelmoraSSH', 'disconnect', [id]);
  await Promise.all(uploads);
  // The 95th of 100 sorted times, with five behind it.
  return times.sort((one, other) => one - other)[94] ?? 0;
}

/** For what the page begins by its own commands. */
async function saveLab(port: string): Promise<void> {
  const save = hostedCall('core/hosts/host-store.host.ts', 'saveHost');
  const host = { id: 'lab', name: 'Lab', address: '127.0.0.1', port: Number(port), username: 'tester' };
  await save({ ...host, authMode: 'manual', password: 'pw-1' });
}

/**
 * Returns only when the page's own state shows the session as connected. A session that is not in
 * the state yet counts as not connected. A question about the host key is accepted on the way,
 * since the connection waits for the answer.
 */
async function openSession(page: LinkedHost, id: string, purpose: ManagedSSHSession['purpose']) {
  const find = () => (page.states.get().sessions as ManagedSSHSession[]).find((session) => session.id === id);
  await sessionCommand('openSession')(id, { purpose, hostId: 'lab', protocol: 'ssh' });
  while (find()?.status !== 'connected') {
    const question = find()?.pendingHostKey;
    if (question) await sessionCommand('acceptHostKey')(id, question.id);
    await pause(100);
  }
}

async function carriedByUploads(page: LinkedHost, line: SlowLine): Promise<number> {
  const command = (name: string) => hostedCall('session/commands/transfer-commands.host.ts', name);
  await openSession(page, 'files', 'sftp');
  // Read after the session is open, so connecting is not counted as part of the uploads.
  const before = line.carried();
  const picked = Array.from({ length: photos }, (_, index) => {
    const name = `photo-${index}`;
    return { id: name, name, remotePath: `/home/tester/${name}`, total: photoSize, replaces: null };
  });
  // The transfers then appear in the page's state with the local paths that the loop writes to.
  await command('beginUploads')('files', picked);
  const list = () => page.states.get().transfers as SFTPTransfer[];
  for (const { id, localPath } of list()) {
    await page.call('files', 'writePiece', [localPath, 0, new Uint8Array(photoSize)]);
    // Says that the whole file has been read, 2000 of 2000 bytes, after its content is in place.
    await command('tellRead')(id, localPath, photoSize, photoSize);
  }
  // The state changes reported to the page until the last upload is done belong to the cost.
  while (list().some(({ status }) => status !== 'completed')) await pause(100);
  page.close();
  return line.carried() - before;
}

/** Bytes a second. */
async function carriedByIdle(page: LinkedHost, line: SlowLine): Promise<number> {
  for (let count = 1; count <= idleTerminals; count += 1)
    await openSession(page, `idle ${count}`, 'terminal');
  // Lets the traffic of opening the sessions die down before counting.
  await pause(10_000);
  const before = line.carried();
  await pause(20_000);
  // The divisor is the 20 seconds just waited, not the number of terminals. 12,000 bytes make 600
  // a second, or 0.6 kB in the row.
  return (line.carried() - before) / 20;
}

/**
 * Settles at the first piece of this session's output that contains the text, which has to arrive
 * whole in one piece. The listener is removed then, so repeated calls do not pile up.
 */
function outputWith(page: LinkedHost, id: string, text: string): Promise<void> {
  return new Promise((resolve) => {
    const unlisten = page.listen('VelmoraSSH', 'onData', ({ sessionId, data }) => {
      if (sessionId !== id || !data.includes(text)) return;
      unlisten();
      resolve();
    });
  });
}

/** Gives the ids of their connections. */
async function openTerminals(page: LinkedHost, port: string, count: number): Promise<string[]> {
  const first = await page.call('VelmoraSSH', 'connect', [labHost(port)]);
  if (first.ok || first.error.code !== 'ssh_host_key_unknown') throw new Error('The server showed no key.');
  const knownHostPublicKey = first.error.details.publicKey;
  const opened: string[] = [];
  // Counted from 0, so the first terminal is the "screen 0" that is asked for after the reload.
  for (let screen = 0; screen < count; screen += 1) {
    const marks = { knownHostPublicKey, screenId: `screen ${screen}`, scrollback };
    const result = await page.call('VelmoraSSH', 'connect', [labHost(port, marks)]);
    if (!result.ok) throw new Error(result.error.message);
    opened.push(result.session.id);
  }
  return opened;
}
