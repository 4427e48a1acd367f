/*
 * Measures two burdens of six terminals on one host: the delay of a keystroke while the others
 * flood, and the memory that a reload takes when all are full. The host runs in a process of its
 * own, so its memory can be read from outside. Each measurement starts and stops its own host, one
 * after the other, against the same lab server. Pages acknowledge output as soon as it arrives.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { openLab } from '#lab/lab.ts';
import { labHost } from '#lab/lab-engine.ts';
import type { LinkedHost } from '#platform/link/connect-to-host.ts';
import { type HostApart, startHostApart } from './host-apart.ts';
import type { Row } from './row.ts';

const count = 6;
/** The most that a user can choose. */
const scrollback = 50_000;
/** After so many milliseconds without work, the threads that draw screens have ended. */
const rest = 15_000;
/**
 * One frame at 60 a second, about 16.7 ms.
 */
const frame = 1000 / 60;

/** What six terminals cost that flood, or are full to the last line. */
export async function rows(): Promise<Row[]> {
  const lab = await openLab();
  try {
    const port = await lab.start('sshd');
    return [await typeBesideFloods(port), await loadFullTerminals(port)];
  } finally {
    await lab.close();
  }
}

async function typeBesideFloods(port: string): Promise<Row> {
  const host = await startHostApart();
  const page = await openPage(host);
  // The first of the six is typed into, the other five flood.
  const [typed = '', ...flooding] = await openTerminals(page, port);
  // Replaced by every call of type, so any output of the typed session settles the latest one.
  // Keys therefore go one at a time.
  let heard = () => {};
  page.listen('VelmoraSSH', 'onData', ({ sessionId }) => sessionId === typed && heard());
  const type = (text: string) => {
    const { promise, resolve } = Promise.withResolvers<void>();
    heard = resolve;
    void page.call('VelmoraSSH', 'write', [typed, text]);
    return promise;
  };
  // Without line mode each key passes on at once, and cat swallows it, so what comes back is the
  // terminal's own echo.
  await type('stty -icanon; exec cat >/dev/null\n');
  for (const id of flooding)
    void page.call('VelmoraSSH', 'write', [id, 'yes "a line of a log that has no end"\n']);
  // The floods get time to reach their full pace.
  await pause(2000);
  const times: number[] = [];
  while (times.length < 400) {
    const pressed = performance.now();
    await type('x');
    times.push(performance.now() - pressed);
    await pause(15);
  }
  await host.stop();
  // Of 400 sorted times, index 380 is taken, which leaves 19 behind it.
  return {
    what: 'Keystroke to its echo beside five floods, 95 %',
    ours: times.sort((one, other) => one - other)[Math.floor(times.length * 0.95)] ?? 0,
    yardstick: frame,
    unit: 'ms',
    bar: 1,
    better: 'lower',
  };
}

async function loadFullTerminals(port: string): Promise<Row> {
  const host = await startHostApart();
  const page = await openPage(host);
  const ended = new Set<string>();
  page.listen(
    'VelmoraSSH',
    'onData',
    ({ sessionId, data }) => data.includes('the end') && ended.add(sessionId),
  );
  for (const id of await openTerminals(page, port)) {
    // The quotes keep the echoed command from containing the mark: only the output of echo reads
    // "the end". A hundred lines more than the scrollback make sure that it is full.
    const fill = `seq -f '%.0f a line of a log that somebody may want to read' ${scrollback + 100}; echo the "end"\n`;
    void page.call('VelmoraSSH', 'write', [id, fill]);
  }
  while (ended.size < count) await pause(100);
  // Otherwise the memory of those threads would be in the first reading and hide part of the
  // growth.
  await pause(rest);
  const before = memoryOf(host);
  let most = before;
  // Keeps the highest reading, not the last. With 300 MB before and 480 at the peak, the reload
  // took 180.
  const watching = setInterval(() => {
    most = Math.max(most, memoryOf(host));
  }, 20);
  const next = await openPage(host);
  await Promise.all(screens.map((id) => next.call('VelmoraSSH', 'showScreen', [id])));
  // The peak may come after the calls have been answered.
  await pause(1000);
  clearInterval(watching);
  await host.stop();
  return {
    what: 'Memory that a reload over six full terminals takes',
    ours: most - before,
    yardstick: 250,
    unit: 'MB',
    bar: 1,
    better: 'lower',
  };
}

/**
 * The same names open the terminals and ask for their screens after the reload.
 */
const screens = Array.from({ length: count }, (_, index) => `screen ${index}`);

/** It draws all at once. */
async function openPage(host: HostApart): Promise<LinkedHost> {
  const page = await host.openPage();
  page.listen('VelmoraSSH', 'onData', ({ sessionId, data }) => {
    // A failed acknowledgement is dropped, because the host may be gone by then.
    void page.call('VelmoraSSH', 'acknowledgeOutput', [sessionId, data.length]).catch(() => {});
  });
  return page;
}

/** Gives the ids of their connections. */
async function openTerminals(page: LinkedHost, port: string): Promise<string[]> {
  // This attempt is meant to fail: the error carries the server's key, which the real connections
  // then present as known.
  const first = await page.call('VelmoraSSH', 'connect', [labHost(port)]);
  if (first.ok || first.error.code !== 'ssh_host_key_unknown') throw new Error('The server showed no key.');
  const knownHostPublicKey = first.error.details.publicKey;
  const opened: string[] = [];
  for (const screenId of screens) {
    const config = labHost(port, { knownHostPublicKey, screenId, scrollback });
    const result = await page.call('VelmoraSSH', 'connect', [config]);
    if (!result.ok) throw new Error(result.error.message);
    opened.push(result.session.id);
  }
  return opened;
}

/** In megabytes. */
const memoryOf = ({ pid }: HostApart) =>
  Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1000;
