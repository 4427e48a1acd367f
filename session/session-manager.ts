import { smallestTerminalSize } from '#contract/terminal-size.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { saveKnownHost } from '#core/hosts/known-host-store.ts';
import { startAutoReconnect, usualReconnectDelays } from './auto-reconnect.ts';
import type { NativeSSHClient } from './engine-client/ssh-client.ts';
import { followHostNames } from './follow-host-names.ts';
import {
  hasEnded,
  isAsking,
  isDown,
  isLeftToUser,
  isLost,
  type ManagedSSHSession,
  newSession,
  noConnection,
  questionOf,
  type WantedSession,
  wasTurnedAway,
} from './managed-session.ts';
import { nameTerminals } from './name-terminals.ts';
import { createPortForwards } from './port-forwards.ts';
import { rememberConnections } from './remember-connections.ts';
import { createServerTools } from './server-tools.ts';
import { type ConnectOptions, SessionConnector } from './session-connector.ts';
import { SessionDirectory } from './session-directory.ts';
import type { TransientAuthentication } from './session-login.ts';
import { SessionStore } from './session-store.ts';
import { createSFTPTransfers } from './sftp-transfers.ts';
import { getTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';
import { createTmuxWorkspaces } from './tmux-workspaces.ts';

/** In milliseconds, after its shell has ended: a page that shows the terminal closes it until then. */
const timeToClose = 1500;

/** Drives and closes sessions, in the host. An id that no longer names a session is never an error. */
export class SessionDriver extends SessionDirectory {
  private readonly client: NativeSSHClient;
  private readonly connector: SessionConnector;

  constructor(client: NativeSSHClient, store: SessionStore) {
    super(store);
    this.client = client;
    this.connector = new SessionConnector(client, store);
  }

  begin(id: string, wanted: WantedSession): void {
    if (this.store.get(id)) return;
    this.store.add(newSession(id, wanted, this.store.nextMoment()));
    void this.connector.connect(id);
  }

  /** What the last host has left. Lost sessions connect again. */
  takeUpSessions(left: readonly ManagedSSHSession[]): void {
    for (const session of left) {
      this.store.add(session);
      if (isLost(session) && session.connectedAt !== null) this.connector.showLoss(session.id);
    }
  }

  /** Trusts the key that the session waits for, and connects again: with all others that wait for the same answer. */
  async acceptHostKey(id: string, questionId: string): Promise<void> {
    const key = this.store.get(id)?.pendingHostKey;
    if (key?.id !== questionId) return;
    try {
      await saveKnownHost(key);
    } catch (error) {
      this.store.update(id, { error: translateError(error) });
      throw error;
    }
    const isAnswered = ({ pendingHostKey: asked }: ManagedSSHSession) =>
      asked?.publicKey === key.publicKey &&
      asked.host === key.host &&
      asked.port === key.port &&
      asked.way === key.way;
    const answered = this.store.list().filter(isAnswered);
    await Promise.all(
      answered.map((each) => this.connector.connect(each.id, { isAutomatic: each.id !== id })),
    );
  }

  retry(id: string, options?: ConnectOptions): Promise<void> {
    return this.connector.connect(id, options);
  }

  /** Does nothing for one that lives or is on its way. */
  async resume(id: string, { followsHost = false } = {}): Promise<void> {
    const session = this.store.get(id);
    if (!session) return;
    const question = questionOf(session);
    if (question) {
      // What the user has saved since comes before it, unless he has answered it by then.
      const isOutdated = await this.connector.hasNewLogin(session);
      const now = this.store.get(id);
      if (!isOutdated || !now || questionOf(now) !== question) return;
    } else if (!isDown(session)) return;
    await this.connector.connect(id, { followsHost });
  }

  /** The user doesn't want the attempt that runs, or asks him. What its terminal has shown before stays. */
  async decline(id: string): Promise<void> {
    const session = this.store.get(id);
    // It may have got in meanwhile.
    if (!session || session.nativeSessionId) return;
    if (session.connectedAt === null) return this.destroy(id);
    this.store.update(id, { ...noConnection, status: 'disconnected', closeReason: 'declined' });
    await this.connector.disconnect(session);
  }

  /** No page has come for long. What was typed to log in goes, but what its terminal has shown waits for the user. */
  async leaveUnattended(id: string, error: string): Promise<void> {
    const session = this.store.get(id);
    if (!session) return;
    const unattendedSince = session.unattendedSince ?? Date.now();
    const end = { ...noConnection, status: 'disconnected', closeReason: 'unattended', error } as const;
    this.store.update(id, { ...(!isLeftToUser(session) && end), unattendedSince });
    await this.connector.disconnect(session);
    if (session.nativeSessionId) this.connector.showMoment(id, error);
    this.connector.forgetLogin(id);
  }

  async submitUsername(id: string, questionId: string, text: string): Promise<void> {
    const username = text.trim();
    if (username) await this.connectWith(id, questionId, 'username', (typed) => ({ ...typed, username }));
  }

  async submitPassword(id: string, questionId: string, text: string, password: string): Promise<void> {
    const username = text.trim();
    if (username && password)
      await this.connectWith(id, questionId, 'password', () => ({ username, password }));
  }

  async submitPrivateKeyPassphrase(id: string, questionId: string, passphrase: string): Promise<void> {
    if (passphrase)
      await this.connectWith(id, questionId, 'private-key-passphrase', (typed) => ({ ...typed, passphrase }));
  }

  /** One answer for each question. The connection that asked goes on with them. */
  async submitKeyboardInteractive(id: string, questionId: string, answers: string[]): Promise<void> {
    const prompt = this.store.get(id)?.pendingAuthentication;
    if (prompt?.id !== questionId || prompt.type !== 'keyboard-interactive') return;
    this.store.update(id, { status: 'connecting', error: null, pendingAuthentication: null });
    this.connector.loginOf(id).answered();
    // Refused where the server has just hung up: that attempt then says so in the record.
    await this.client.respondToChallenge(prompt.challengeId, answers);
  }

  /** Does nothing while there is no connection. */
  async write(id: string, text: string): Promise<void> {
    const connectionId = this.store.get(id)?.nativeSessionId;
    if (connectionId) await this.client.write(connectionId, text);
  }

  /** A screen shows the session. */
  markFocused(id: string): void {
    this.store.update(id, { lastFocusedAt: this.store.nextMoment() });
  }

  /** Also without a connection: the next one begins with this size. */
  async resize(id: string, cols: number, rows: number): Promise<void> {
    const session = this.store.get(id);
    if (!session || cols < smallestTerminalSize.cols || rows < smallestTerminalSize.rows) return;
    if (cols === session.cols && rows === session.rows) return;
    this.store.update(id, { cols, rows });
    if (session.nativeSessionId)
      await this.connector.resizeConnection(id, session.nativeSessionId, { cols, rows });
  }

  /** Ends the session and forgets all about it. */
  async destroy(id: string): Promise<void> {
    const session = this.store.get(id);
    if (!session) return;
    this.store.remove(id);
    await this.connector.disconnect(session);
    this.connector.forgetLogin(id);
    // Without a host there is nothing to forget.
    await this.client.forgetScreen(id).catch(() => {});
  }

  /** Connects again with what the user has typed, when that is what the session waits for. */
  private async connectWith(
    id: string,
    questionId: string,
    type: 'username' | 'password' | 'private-key-passphrase',
    change: (typed: TransientAuthentication) => TransientAuthentication,
  ): Promise<void> {
    const prompt = this.store.get(id)?.pendingAuthentication;
    if (prompt?.id !== questionId || prompt.type !== type) return;
    const login = this.connector.loginOf(id);
    const { hostId } = prompt.authenticationTarget;
    login.remember(hostId, change(login.typedFor(hostId)));
    await this.connector.connect(id);
  }
}

/** All sessions of one owner, and all that runs over them. */
export function createSessionManager(client: NativeSSHClient, reconnectDelays = usualReconnectDelays) {
  const store = new SessionStore();
  const manager = new SessionDriver(client, store);
  const { carriesPortForwards, ...portForwards } = createPortForwards(store, manager);
  const transfers = createSFTPTransfers(store, (id) => manager.destroy(id));
  const { hurry: reconnectNow } = startAutoReconnect({
    sessions: store,
    connect: (id) => manager.retry(id, { isAutomatic: true }),
    isWanted: async () => (await getTerminalPreferences()).autoReconnect,
    gaveUp: portForwards.givePortForwardsUp,
    delays: reconnectDelays,
    isLasting: carriesPortForwards,
  });
  rememberConnections(store, client);
  nameTerminals(store);
  followHostNames(store);
  // Some servers end a shell into which nobody types. What is at work over its connection goes on without it.
  store.follow(({ now, before }) => {
    if (!now || !hasEnded(now)) return;
    setTimeout(async () => {
      const isAtWork =
        transfers.carriesFiles(now.id) ||
        (wasTurnedAway(now) && (await client.hasAssistantAtWork(before?.nativeSessionId)));
      const session = store.get(now.id);
      if (isAtWork && session && hasEnded(session)) await manager.retry(now.id, { withShell: false });
    }, timeToClose);
  });
  return Object.assign(manager, {
    /** The user has closed it. Files on their way over its connection go on without its terminal. */
    async close(id: string): Promise<void> {
      const session = store.get(id);
      if (!session || isAsking(session) || !transfers.carriesFiles(id)) return manager.destroy(id);
      store.update(id, { purpose: 'sftp' });
      transfers.releaseSFTPSessionWhenIdle(id);
      // With it go its shell and all that worked in the terminal.
      await client.forgetScreen(id);
      if (store.get(id)?.status !== 'connected') await manager.retry(id);
    },
    /** For lost connections, once there is new hope. */
    reconnectNow,
    ...createServerTools(store),
    ...createTmuxWorkspaces(store),
    ...transfers,
    ...portForwards,
  });
}
