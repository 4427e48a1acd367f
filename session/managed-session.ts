import type { Failure, FailureName, FailurePlace } from '#contract/failure.ts';
import type { SessionPurpose } from '#contract/ssh/connection.ts';
import type { SessionLatency as MeasuredLatency, Questions, SessionClosed } from '#contract/ssh/session.ts';
import { initialTerminalSize } from '#contract/terminal-size.ts';
import type { Host } from '#core/hosts/host.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import type { ZorvaneAsset } from './bastion/zorvane-assets.ts';
import type { SSHHostKeyDetails } from './engine-client/connect-errors.ts';

/** One connection that the app keeps. Every change makes a new record, so readers compare identities. */
export interface ManagedSSHSession {
  readonly id: string;
  readonly purpose: SessionPurpose;
  readonly protocol: 'ssh' | 'telnet';
  /** Of a saved host, or the text that names a bastion's asset. */
  readonly hostId: string;
  /** Only for an asset behind a bastion. */
  readonly zorvaneTarget?: { readonly profileId: string; readonly asset: ZorvaneAsset };
  /** Null until the first attempt has loaded it. */
  readonly host: Host | null;
  /** To the server that it was opened for. It stays with that one, unless its user wants to follow the host. */
  readonly way?: string;
  /** Tells a terminal from the others of its name: it keeps this, whatever becomes of them. 0: it has none yet. */
  readonly number: number;
  /** Another server has the host's name. */
  readonly hasNamesake: boolean;
  /** For a terminal that was opened to run it: its first shell gets it in the place of the host's own start-up command. */
  readonly firstCommand: string | null;
  /** The engine's id of the connection, while there is one. */
  readonly nativeSessionId: string | null;
  readonly status: ManagedSessionStatus;
  /** The user's text of the last failure or of the question that waits. */
  readonly error: string | null;
  /** Where that can be put right, unless it is the host itself. */
  readonly failedAt: FailurePlace | null;
  readonly debugLog: readonly string[] | null;
  /** What the server says before the login. */
  readonly banner: string | null;
  /** While it connects: in how many seconds the next one-time password can be sent. 0: it waits for none. */
  readonly codeWait: number;
  readonly pendingHostKey: HostKeyQuestion | null;
  readonly pendingAuthentication: AuthenticationPrompt | null;
  readonly cols: number;
  readonly rows: number;
  readonly createdAt: number;
  /** When its newest connection began. Null: it never had one, and has nothing to show. */
  readonly connectedAt: number | null;
  /** When a screen last showed it. */
  readonly lastFocusedAt: number | null;
  readonly target: SessionTarget;
  readonly closeReason: SessionCloseReason | null;
  /** When it was ended for want of a page, or was found without a connection then. Milliseconds since 1970. */
  readonly unattendedSince: number | null;
  /** There is no connection, but the app is about to try again by itself. */
  readonly willReconnect: boolean;
  readonly latency: SessionLatency | null;
  /** What its first shell was to run, where another program had the terminal. Told as long as that connection lasts. */
  readonly untypedCommand: string | null;
}

export type ManagedSessionStatus = 'connecting' | 'connected' | 'failed' | 'disconnected';

/** What the shell shows. */
export type SessionTarget = { kind: 'shell' } | { kind: 'tmux'; remoteSessionName: string };

/**
 * The app's own reasons to leave a lost connection to its user. "moved": the host leads to another server by now.
 * "host-deleted": it leads to none. "declined": the user has given up an attempt, as it asked for a login perhaps.
 * "unattended": no page has come for long. Each ends when he connects the session again.
 */
type LeftReason = 'moved' | 'host-deleted' | 'declined' | 'unattended';

export type SessionCloseReason = SessionClosed['closeReason'] | LeftReason;

export type SessionLatency = Omit<MeasuredLatency, 'sessionId'>;

/** Whether a server's key is to be trusted. */
export type HostKeyQuestion = SSHHostKeyDetails & {
  /** Of this question alone. Its answer names it, and never goes to the one that came next. */
  id: string;
};

/** What a server wants to know at the login. */
export type AuthenticationPrompt = {
  /** As above. */
  id: string;
  /** Each page shows it in its own language. */
  message: TextKey;
  /** The last answer was rejected. */
  retry: boolean;
  /** The server has refused what is saved for it: its key, or the password. */
  refusal: { code: FailureName; details: Failure['details'] } | null;
  /** Shown apart from what the server says, which may claim to be another one. */
  authenticationTarget: AuthenticationTarget;
  /** As far as it is known. */
  username: string;
} & (
  | { type: 'username' | 'password' | 'private-key-passphrase' }
  | {
      type: 'keyboard-interactive';
      challengeId: string;
      challenge: Questions & { name: string; instruction: string };
    }
);

/** The server on the way that wants a login: the host itself or one of its jump hosts. */
export interface AuthenticationTarget {
  hostId: string;
  host: string;
  port: number;
  name?: string;
}

/** What a record says of a connection while there is none. */
export const noConnection = {
  nativeSessionId: null,
  error: null,
  failedAt: null,
  debugLog: null,
  banner: null,
  codeWait: 0,
  pendingHostKey: null,
  pendingAuthentication: null,
  closeReason: null,
  unattendedSince: null,
  willReconnect: false,
  latency: null,
  untypedCommand: null,
} satisfies Partial<ManagedSSHSession>;

/** The session goes on once the user has answered it. */
export const questionOf = ({ pendingHostKey, pendingAuthentication }: ManagedSSHSession) =>
  pendingHostKey ?? pendingAuthentication;

export const isAsking = (session: ManagedSSHSession): boolean => Boolean(questionOf(session));

/** Its first shell is on the way, and nothing is asked before: what its user types already is meant for that. */
export const isOpening = (session: ManagedSSHSession): boolean =>
  session.status === 'connecting' && session.connectedAt === null && !isAsking(session);

/** The connection broke off, against the user's will. */
export const isLost = ({ status, closeReason }: ManagedSSHSession): boolean =>
  status === 'disconnected' && closeReason === 'transport-error';

/** The connection was lost, and nobody but the user connects it again. */
export const isLeftToUser = ({ closeReason }: ManagedSSHSession): boolean =>
  closeReason !== null && leftReasons.has(closeReason);

const leftReasons: ReadonlySet<SessionCloseReason> = new Set<LeftReason>([
  'moved',
  'host-deleted',
  'declined',
  'unattended',
]);

/** The user or the server has ended it. */
export const hasEnded = (session: ManagedSSHSession): boolean =>
  session.status === 'disconnected' && !isLost(session) && !isLeftToUser(session);

/** The server did, as it does for idle users, who may not know yet. */
export const wasTurnedAway = ({ closeReason }: ManagedSSHSession): boolean => closeReason === 'turned-away';

/** For its user it is still there: lists show it. What was lost is, as long as the app goes on trying. */
export const isOpen = (session: ManagedSSHSession): boolean =>
  session.status !== 'disconnected' ||
  session.willReconnect ||
  isLeftToUser(session) ||
  wasTurnedAway(session);

/** There was no connection, and no question either that could still lead to one. */
export const hasFailed = (session: ManagedSSHSession): boolean =>
  session.status === 'failed' && !isAsking(session);

/** Only another attempt brings a connection. */
export const isDown = (session: ManagedSSHSession): boolean =>
  session.status === 'disconnected' || hasFailed(session);

/**
 * As the next host finds it: with its connection that has gone, too. Whether to try again what had failed or ended is the
 * user's choice, as before.
 */
export const leftBehind = (session: ManagedSSHSession): ManagedSSHSession => ({
  ...session,
  ...(isDown(session) && !isLost(session) && !session.willReconnect
    ? {}
    : { ...noConnection, status: 'disconnected', closeReason: 'transport-error' }),
});

/** What is known of a session before it exists. */
export type WantedSession = Pick<ManagedSSHSession, 'purpose' | 'hostId' | 'protocol'> &
  Partial<Pick<ManagedSSHSession, 'host' | 'way' | 'zorvaneTarget' | 'firstCommand'>>;

export function newSession(id: string, wanted: WantedSession, createdAt = Date.now()): ManagedSSHSession {
  return {
    ...noConnection,
    id,
    host: null,
    target: { kind: 'shell' },
    ...initialTerminalSize,
    number: 0,
    hasNamesake: false,
    firstCommand: null,
    status: 'connecting',
    createdAt,
    connectedAt: null,
    lastFocusedAt: null,
    ...wanted,
  };
}
