/*
 * Turns the JSON texts of native answers into typed records. Each exported parser decodes its
 * text, checks the outer shape and hands the record to a reader, which refuses it with null or
 * returns the content. Some kinds have no reader of their own, so the fields of these pass
 * unchecked. A refusal ends in one sort of error, thrown to the caller, which names the kind of
 * answer and nothing from it.
 */
import type { JSONText } from '#contract/json-text.ts';
import type { DockerOverview } from '#contract/ssh/docker.ts';
import type { PortForwardRuntime, PortForwardStatus } from '#contract/ssh/port-forwards.ts';
import type { ProcessDetail, ProcessOverview } from '#contract/ssh/processes.ts';
import type { SFTPDirectoryListing, SFTPEntry } from '#contract/ssh/sftp.ts';
import type {
  SystemdFollowLogsCommand,
  SystemdOverview,
  SystemdServiceDetail,
  SystemdServiceLogs,
} from '#contract/ssh/systemd.ts';
import type { TmuxSession, TmuxSessionList } from '#contract/ssh/tmux.ts';
import type { ServerToolActionResult } from '#contract/ssh/tool-result.ts';
import { isPlainRecord } from '#core/plain-record.ts';
import { readCount, readList, readOptionalText, readText, recordReader } from '#core/record-reader.ts';

// One parser for each kind of answer. An answer without what makes it one is refused; whatever else is missing gets a
// value that the screens can show.

export const parseTmuxListResponse = parser<TmuxSessionList>('tmux', (answer) => {
  // An empty list of sessions is a valid answer, a missing one is not: the two would otherwise
  // look the same to the user.
  const { available, sessions } = answer;
  if (typeof available !== 'boolean' || !Array.isArray(sessions)) return null;
  return {
    ...readTmuxFacts(answer),
    available,
    sessions: sessions.map(readTmuxSession).filter(({ id, name }) => id && name),
  };
});

/**
 * Only the list is read with care; the other fields stay as they came. It stands after the spread
 * so that it replaces the raw value.
 */
export const parseProcessOverview = parser<ProcessOverview>('process overview', (answer) => ({
  ...(answer as unknown as ProcessOverview),
  processes: readList(answer.processes),
}));

/**
 * Without a reader the type is only asserted: even an empty record passes, so users of these
 * fields can't rely on a check here.
 */
export const parseProcessDetail = parser<ProcessDetail>('process detail');
export const parseProcessSignal = parser<ServerToolActionResult>('process signal');

/**
 * The reader casts the status without looking at it, so this check has to come first.
 */
export const parseDockerOverview = parser<DockerOverview>('Docker overview', (answer) =>
  isPlainRecord(answer.status) ? readDockerOverview(answer) : null,
);

export const parseSystemdOverview = parser<SystemdOverview>('systemd overview', (answer) =>
  isPlainRecord(answer.status) ? readSystemdOverview(answer) : null,
);

export const parseSystemdServiceDetail = parser<SystemdServiceDetail>('systemd service detail');
export const parseSystemdAction = parser<ServerToolActionResult>('systemd action');
export const parseSystemdCommand = parser<SystemdFollowLogsCommand>('systemd command');

export const parseSystemdLogs = parser<SystemdServiceLogs>(
  'systemd logs',
  recordReader<SystemdServiceLogs>({ entries: readList, updatedAt: readCount }),
);

export const parseSFTPListResponse = parser<SFTPDirectoryListing>('SFTP directory', (answer) =>
  typeof answer.path === 'string' && Array.isArray(answer.entries) ? readSFTPListing(answer) : null,
);

/**
 * A function declaration can be passed by name before its line is reached. The const readers
 * further down have no value yet at this point, which is why the parsers above name them inside
 * arrow functions.
 */
export const parsePortForwardInfo = parser<PortForwardRuntime>('port-forward', readPortForward);

/** One bad forward makes the whole list unreliable. */
export function parsePortForwardList(answer: JSONText<PortForwardRuntime[]>): PortForwardRuntime[] {
  const kind = 'port-forward list';
  const list = parseJSON(answer);
  if (!Array.isArray(list)) throw invalid(kind);
  return list.map((each) => {
    const forward = isPlainRecord(each) ? readPortForward(each) : null;
    if (!forward) throw invalid(kind);
    return forward;
  });
}

/** `read` answers null for a record that lacks something needed; without it the record passes as it is. */
function parser<Content>(
  kind: string,
  read: (answer: Record<string, unknown>) => Content | null = (answer) => answer as Content,
): (answer: JSONText<Content>) => Content {
  return (answer) => {
    // Damaged text arrives as undefined, fails the record check like a list or a bare number does,
    // and ends in the same error as a null from the reader.
    const parsed = parseJSON(answer);
    const content = isPlainRecord(parsed) ? read(parsed) : null;
    if (!content) throw invalid(kind);
    return content;
  };
}

/** Undefined for a damaged text: the parser's own message would quote what a server has sent. */
function parseJSON(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const invalid = (kind: string) => new Error(`Native ${kind} response is invalid.`);

const readTmuxFacts = recordReader<Omit<TmuxSessionList, 'available' | 'sessions'>>({
  path: readOptionalText,
  version: readOptionalText,
  currentSession: readOptionalText,
  message: readOptionalText,
});

const readTmuxSession = recordReader<TmuxSession>({
  id: readText,
  name: readText,
  windows: readCount,
  attached: Boolean,
  attachedClients: readCount,
  createdAt: readCount,
  // A count of 0 becomes undefined here, so that an unknown time isn't shown as a moment in 1970.
  activityAt: (value) => readCount(value) || undefined,
  group: readOptionalText,
  path: readOptionalText,
});

const readDockerOverview = recordReader<DockerOverview>({
  status: (value) =>
    withFlags(value as DockerOverview['status'], 'installed', 'available', 'composeAvailable'),
  composeProjects: readList,
  standaloneContainers: readList,
  containers: readList,
  images: readList,
  volumes: readList,
  networks: readList,
  updatedAt: readCount,
});

const readSystemdOverview = recordReader<SystemdOverview>({
  status: (value) => withFlags(value as SystemdOverview['status'], 'installed', 'available'),
  services: readList,
  updatedAt: readCount,
});

/**
 * Makes real booleans of the named flags and keeps the other fields. For example, { installed:
 * true } with the names "installed" and "available" becomes { installed: true, available: false }.
 */
const withFlags = <Status extends object>(status: Status, ...names: (keyof Status)[]): Status => ({
  ...status,
  ...Object.fromEntries(names.map((name) => [name, Boolean(status[name])])),
});

const readSFTPEntry = recordReader<SFTPEntry>({
  name: readText,
  path: readText,
  size: readCount,
  mode: readText,
  modTime: readCount,
  isDir: Boolean,
  isSymlink: Boolean,
});

const readSFTPListing = recordReader<SFTPDirectoryListing>({
  path: readText,
  parentPath: readOptionalText,
  // Entries are read one by one and none is dropped, unlike tmux sessions, which need an id and a
  // name to stay in their list.
  entries: (value) => readList(value).map(readSFTPEntry),
});

/**
 * Typed as unknown so that includes takes whatever came, while satisfies still has each entry
 * checked against the contract. A status that is added there but not here would be read as
 * "failed".
 */
const portForwardStatuses: unknown[] = [
  'starting',
  'running',
  'stopped',
  'failed',
] satisfies PortForwardStatus[];

const readForwardFacts = recordReader<Omit<PortForwardRuntime, 'mode'>>({
  forwardId: readText,
  sessionId: readText,
  listenAddress: readText,
  listenHost: readText,
  listenPort: readCount,
  targetHost: readText,
  targetPort: readCount,
  status: (value) => (portForwardStatuses.includes(value) ? (value as PortForwardStatus) : 'failed'),
  error: readOptionalText,
  activeConnectionCount: readCount,
});

function readPortForward(answer: Record<string, unknown>): PortForwardRuntime | null {
  // Both are taken from the raw answer, as the shared facts leave out the mode, and the proxy
  // protocol belongs to one mode only.
  const { mode, proxyProtocol } = answer;
  const facts = readForwardFacts(answer);
  // Without its ids a forward can't be told from others or matched to its session. In a list, this
  // null refuses the whole answer.
  if (!facts.forwardId || !facts.sessionId) return null;
  if (mode === 'local' || mode === 'remote') return { ...facts, mode };
  if (mode !== 'dynamic') return null;
  // Anything but "http", a missing value included, counts as "socks5".
  return { ...facts, mode, proxyProtocol: proxyProtocol === 'http' ? 'http' : 'socks5' };
}
