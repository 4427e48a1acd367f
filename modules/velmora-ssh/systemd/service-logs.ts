import { failureWords } from '#contract/failure.ts';
import { parseForeignJSON } from '#contract/foreign-json.ts';
import { quoteForShell } from '#contract/quote-for-shell.ts';
import type { SystemdLogEntry } from '#contract/ssh/systemd.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { commandFailure } from '#modules/velmora-ssh/run-script.ts';
import { checkedUnit, runSystemctl } from './run-systemctl.ts';

export async function readServiceLogs(
  connection: Connection,
  unit: string,
  count: number,
  userScope: boolean,
): Promise<SystemdLogEntry[]> {
  const args = [String(count), unitOption(userScope), checkedUnit(unit)];
  const read = async (journalctl: string) => {
    const script = `${journalctl} --no-pager --all --reverse --output=json --lines="$1" "$2=$3"`;
    const { stdout, stderr, exitCode } = await runSystemctl(connection, userScope, script, args);
    return {
      entries: await mapInTurns(stdout.split('\n', count).filter(Boolean), readEntry),
      stderr,
      exitCode,
    };
  };
  const { entries, stderr, exitCode } = await read('journalctl');
  if (entries.length) return entries;
  const obstacle = await findObstacle(connection, userScope);
  // Of a user's services, root would be shown his own.
  if (obstacle?.isRefusal && !userScope) {
    const asRoot = await read('sudo -n journalctl');
    if (asRoot.exitCode === 0) return asRoot.entries;
  }
  if (obstacle) throw obstacle;
  if (exitCode !== 0) throw commandFailure(stderr);
  return [];
}

/** With sudo where the journal would show nothing without. */
export async function followLogsCommand(
  connection: Connection,
  unit: string,
  userScope: boolean,
): Promise<string> {
  const option = `${unitOption(userScope)}=${quoteForShell(checkedUnit(unit))}`;
  const obstacle = await findObstacle(connection, userScope);
  return `${obstacle?.isRefusal ? 'sudo ' : ''}journalctl --follow --lines=100 ${option}`;
}

const unitOption = (userScope: boolean) => (userScope ? '--user-unit' : '--unit');

/** Why the journal shows nothing. It says so only when it is asked for plain text. */
async function findObstacle(
  connection: Connection,
  userScope: boolean,
): Promise<(Error & { isRefusal: boolean }) | null> {
  const script = 'journalctl --no-pager --lines=1 >/dev/null';
  const { stderr, exitCode } = await runSystemctl(connection, userScope, script);
  const obstacle = (isRefusal: boolean, text: string) => Object.assign(new Error(text), { isRefusal });
  if (exitCode === 127 || /no journal files were found/i.test(stderr)) {
    return obstacle(false, 'This server keeps no journal.');
  }
  // A user sees the messages of his own services without those of the system.
  const isClosed = userScope ? /insufficient permissions/i : /insufficient permissions|not seeing messages/i;
  return isClosed.test(stderr) ? obstacle(true, `${failureWords.permissionDenied}: system journal`) : null;
}

interface JournalRecord {
  __CURSOR: string;
  /** Microseconds. */
  __REALTIME_TIMESTAMP: string;
  SYSLOG_IDENTIFIER?: JournalText;
  _COMM?: JournalText;
  _PID?: JournalText;
  MESSAGE?: JournalText;
}

/** A list of bytes when it isn't plain text; a list of texts when a program has sent several. */
type JournalText = string | null | number[] | (string | number[])[];

/** Of a message that isn't plain text. */
const mostBytes = 250_000;

function readEntry(line: string): SystemdLogEntry {
  const record = parseForeignJSON(line, mostBytes) as JournalRecord;
  return {
    cursor: String(record.__CURSOR),
    timestamp: Math.floor(countOf(record.__REALTIME_TIMESTAMP) / 1000),
    identifier: textOf(record.SYSLOG_IDENTIFIER ?? record._COMM),
    pid: countOf(textOf(record._PID)),
    message: textOf(record.MESSAGE),
  };
}

/** 0 for what is no count, or more than any clock shows. */
const countOf = (text: unknown): number => (/^\d{1,16}$/.test(String(text)) ? Number(text) : 0);

function textOf(value: JournalText | undefined): string {
  if (!Array.isArray(value)) return typeof value === 'string' ? value : '';
  if (typeof value[0] === 'number') return Buffer.from(value as number[]).toString();
  return (value as (string | number[])[]).map(textOf).join('\n');
}
