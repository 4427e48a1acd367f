import type { Unlisten } from '#contract/listen.ts';
import type { SessionPurpose } from '#contract/ssh/connection.ts';
import { initialTerminalSize, smallestTerminalSize, type TerminalSize } from '#contract/terminal-size.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { saveKnownHost } from '#core/hosts/known-host-store.host.ts';
import type { SFTPFavoriteScope } from '#core/hosts/sftp-favorite-records.ts';
import { i18n } from '#core/localization/i18n.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { startAutoReconnect, usualReconnectDelays } from './auto-reconnect.ts';
import type { ZorvaneAsset } from './bastion/zorvane-assets.ts';
import { zorvaneAssetHost, zorvaneAssetHostId } from './bastion/zorvane-connections.ts';
import type { ManagedSSHSession, SessionTarget } from './managed-session.ts';
import { type NativeSSHClient, sshClient } from './native-client/ssh-client.ts';
import { createPortForwards } from './port-forwards.ts';
import { rememberConnections } from './remember-connections.ts';
import { createServerTools } from './server-tools.ts';
import { noConnection, SessionConnector } from './session-connector.ts';
import type { TransientAuthentication } from './session-login.ts';
import { keepSessionNotes } from './session-notes.ts';
import { type OutputListener, SessionOutputs } from './session-outputs.ts';
import { SessionStore } from './session-store.ts';
import { createSFTPTransfers } from './sftp-transfers.ts';
import { takeOverSessions } from './take-over-sessions.ts';
import { getTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';
import { createTmuxWorkspaces } from './tmux-workspaces.ts';

export interface OpenSessionOptions {
  purpose?: SessionPurpose;
  protocol?: ManagedSSHSession['protocol'];
  /** False: one more session to the same host. */
  reuseExisting?: boolean;
}

interface SessionParts {
  client: NativeSSHClient;
  store: SessionStore;
  outputs: SessionOutputs;
  connector: SessionConnector;
}

/** Opens, drives and closes sessions. An id that no longer names a session is never an error. */
export class SSHSessionManager {
  private readonly client: NativeSSHClient;
  private readonly store: SessionStore;
  private readonly outputs: SessionOutputs;
  private readonly connector: SessionConnector;

  constructor({ client, store, outputs, connector }: SessionParts) {
    this.client = client;
    this.store = store;
    this.outputs = outputs;
    this.connector = connector;
  }

  readonly subscribeStore = (listener: () => void): Unlisten => this.store.subscribe(listener);

  /** Newest first; the same list until something changes. */
  readonly getSessionsSnapshot = (): readonly ManagedSSHSession[] => this.store.list();

  getSession(id: string): ManagedSSHSession | null {
    return this.store.get(id);
  }

  /** In whatever status. */
  getMostRecentTerminalSession(
    hostId: string,
    protocol?: ManagedSSHSession['protocol'],
  ): ManagedSSHSession | null {
    return this.mostRecent(
      (each) =>
        each.hostId === hostId && each.purpose === 'terminal' && (!protocol || each.protocol === protocol),
    );
  }

  getMostRecentConnectedTerminalSession(
    hostId: string,
    protocol?: ManagedSSHSession['protocol'],
  ): ManagedSSHSession | null {
    return this.mostRecent(
      (each) =>
        each.hostId === hostId &&
        each.purpose === 'terminal' &&
        each.status === 'connected' &&
        (!protocol || each.protocol === protocol),
    );
  }

  /** Where the screen goes when this session is closed: to another terminal, a shell of the same host first. */
  getPreferredReturnSession(id: string): ManagedSSHSession | null {
    const closed = this.store.get(id);
    if (!closed) return null;
    const isOpen = (each: ManagedSSHSession) =>
      each.id !== id && each.purpose === 'terminal' && each.status !== 'disconnected';
    const isSameHost = (each: ManagedSSHSession) => isOpen(each) && each.hostId === closed.hostId;
    return (
      this.mostRecent((each) => isSameHost(each) && each.target.kind === 'shell') ??
      this.mostRecent(isSameHost) ??
      this.mostRecent(isOpen)
    );
  }

  /** What its marked folders are kept under. */
  getSFTPFavoriteScope(id: string): SFTPFavoriteScope | undefined {
    const session = this.store.get(id);
    if (!session) return undefined;
    if (!session.zorvaneTarget) return `host:${session.hostId}`;
    const { profileId, asset } = session.zorvaneTarget;
    return `zorvane:${encodeURIComponent(profileId)}/${encodeURIComponent(asset.id)}`;
  }

  /** Gives the session's id at once; how its connection gets on stands in the record. */
  openHostSession(
    hostId: string,
    size: TerminalSize = initialTerminalSize,
    target: SessionTarget = { kind: 'shell' },
    { protocol = 'ssh', ...options }: OpenSessionOptions = {},
  ): string {
    return this.open({ hostId, protocol, target, ...size }, options);
  }

  /** The same for an asset behind a bastion. The user may have to approve the access in the browser. */
  openZorvaneSession(
    profileId: string,
    asset: ZorvaneAsset,
    size: TerminalSize = initialTerminalSize,
    target: SessionTarget = { kind: 'shell' },
    options: Omit<OpenSessionOptions, 'protocol'> = {},
  ): string {
    const hostId = zorvaneAssetHostId(profileId, asset.id);
    const host = zorvaneAssetHost(profileId, asset);
    const zorvaneTarget = { profileId, asset };
    return this.open({ hostId, protocol: 'ssh', target, ...size, host, zorvaneTarget }, options);
  }

  /** The newest lines as plain text. */
  getRecentOutput(id: string, lines: number): string {
    if (lines < 1) return '';
    return this.outputs.read(id).split('\n').slice(-Math.trunc(lines)).join('\n');
  }

  /** Calls back at once with the recent output, when there is any. */
  subscribeOutput(id: string, listener: OutputListener): Unlisten {
    return this.outputs.subscribe(id, listener);
  }

  /** Trusts the key that the session waits for, and connects again. */
  async acceptHostKey(id: string): Promise<void> {
    const key = this.store.get(id)?.pendingHostKey;
    if (!key) return;
    try {
      const { host, port, algorithm, publicKey, fingerprintSHA256, fingerprintMD5 } = key;
      await saveKnownHost({ host, port, algorithm, publicKey, fingerprintSHA256, fingerprintMD5 });
    } catch (error) {
      this.store.update(id, { error: translateError(error) });
      throw error;
    }
    await this.connector.connect(id);
  }

  retry(id: string): Promise<void> {
    return this.connector.connect(id);
  }

  async submitUsername(id: string, text: string): Promise<void> {
    const username = text.trim();
    if (username) await this.connectWith(id, 'username', (typed) => ({ ...typed, username }));
  }

  async submitPassword(id: string, text: string, password: string): Promise<void> {
    const username = text.trim();
    if (username && password) await this.connectWith(id, 'password', () => ({ username, password }));
  }

  async submitPrivateKeyPassphrase(id: string, passphrase: string): Promise<void> {
    if (passphrase)
      await this.connectWith(id, 'private-key-passphrase', (typed) => ({ ...typed, passphrase }));
  }

  /** One answer for each question. The connection that asked goes on with them. */
  async submitKeyboardInteractive(id: string, answers: string[]): Promise<void> {
    const prompt = this.store.get(id)?.pendingAuthentication;
    if (prompt?.type !== 'keyboard-interactive') return;
    this.store.update(id, { status: 'connecting', error: null, pendingAuthentication: null });
    this.connector
      .loginOf(id)
      .rememberAnswered(prompt.authenticationTarget.hostId, prompt.challenge.questions);
    try {
      await this.client.respondToChallenge(prompt.challengeId, answers);
    } catch (error) {
      const message = i18n.t('errors:ssh.interactiveFailed');
      this.store.update(id, {
        status: 'failed',
        error: translateError(error),
        pendingAuthentication: { ...prompt, message, retry: true },
      });
      throw error;
    }
  }

  /** Does nothing while there is no connection. */
  async write(id: string, text: string): Promise<void> {
    const nativeId = this.store.get(id)?.nativeSessionId;
    if (nativeId) await this.client.write(nativeId, text);
  }

  /** A screen shows the session. */
  markFocused(id: string): void {
    this.store.update(id, { lastFocusedAt: Date.now() });
  }

  /** Also without a connection: the next one begins with this size. */
  async resize(id: string, cols: number, rows: number): Promise<void> {
    const session = this.store.get(id);
    if (!session || cols < smallestTerminalSize.cols || rows < smallestTerminalSize.rows) return;
    if (cols === session.cols && rows === session.rows) return;
    this.store.update(id, { cols, rows });
    if (session.nativeSessionId)
      await this.connector.resizeNative(id, session.nativeSessionId, { cols, rows });
  }

  /** Ends the session and forgets all about it. */
  async destroy(id: string): Promise<void> {
    const session = this.store.get(id);
    if (!session) return;
    this.outputs.close(id);
    this.store.remove(id);
    await this.connector.disconnect(session);
    this.connector.forgetLogin(id);
    // Without a host there is nothing to forget.
    await this.client.forgetScreen(id).catch(() => {});
  }

  private open(
    wanted: Pick<ManagedSSHSession, 'hostId' | 'protocol' | 'target' | 'cols' | 'rows'> &
      Partial<Pick<ManagedSSHSession, 'host' | 'zorvaneTarget'>>,
    { purpose = 'terminal', reuseExisting = true }: OpenSessionOptions,
  ): string {
    const existing =
      reuseExisting &&
      this.mostRecent(
        (each) =>
          each.hostId === wanted.hostId &&
          each.protocol === wanted.protocol &&
          reuseKey(each.target) === reuseKey(wanted.target),
      );
    if (existing) {
      void this.reuse(existing, purpose, wanted);
      return existing.id;
    }
    const id = createVelmoraId();
    const now = Date.now();
    this.outputs.open(id);
    this.store.add({
      ...noConnection,
      id,
      purpose,
      host: null,
      status: 'connecting',
      createdAt: now,
      updatedAt: now,
      lastFocusedAt: null,
      ...wanted,
    });
    void this.connector.connect(id);
    return id;
  }

  private async reuse(
    session: ManagedSSHSession,
    purpose: SessionPurpose,
    size: TerminalSize,
  ): Promise<void> {
    const { id, status, host } = session;
    const becomesTerminal = purpose === 'terminal' && session.purpose !== 'terminal';
    if (becomesTerminal) this.store.update(id, { purpose });
    // A failure stands in the terminal.
    const resized = this.resize(id, size.cols, size.rows).catch(() => {});
    if (status === 'failed' || status === 'disconnected') return this.connector.connect(id);
    const command = host?.startupCommand?.trim();
    if (!becomesTerminal || status !== 'connected' || session.protocol !== 'ssh' || !command) return;
    await resized;
    await this.write(id, `${command}\n`).catch((error) => this.connector.showLine(id, translateError(error)));
  }

  /** Connects again with what the user has typed, when that is what the session waits for. */
  private async connectWith(
    id: string,
    type: 'username' | 'password' | 'private-key-passphrase',
    change: (typed: TransientAuthentication) => TransientAuthentication,
  ): Promise<void> {
    const prompt = this.store.get(id)?.pendingAuthentication;
    if (prompt?.type !== type) return;
    const login = this.connector.loginOf(id);
    const { hostId } = prompt.authenticationTarget;
    login.remember(hostId, change(login.typedFor(hostId)));
    await this.connector.connect(id);
  }

  private mostRecent(matches: (session: ManagedSSHSession) => boolean): ManagedSSHSession | null {
    const shownAt = (session: ManagedSSHSession) => session.lastFocusedAt ?? session.createdAt;
    return (
      this.store
        .list()
        .filter(matches)
        .sort((one, other) => shownAt(other) - shownAt(one))[0] ?? null
    );
  }
}

export function createSessionManager(client: NativeSSHClient, reconnectDelays = usualReconnectDelays) {
  const store = new SessionStore();
  const outputs = new SessionOutputs();
  const parts: SessionParts = {
    client,
    store,
    outputs,
    connector: new SessionConnector(client, store, outputs),
  };
  const manager = new SSHSessionManager(parts);
  const { abandonPortForwards, takeOverPortForwards, ...portForwards } = createPortForwards(store, manager);
  const { takeOverSFTPTransfers, ...transfers } = createSFTPTransfers(store, (id) => manager.destroy(id));
  const { resume: reconnect, hurry: reconnectNow } = startAutoReconnect({
    sessions: store,
    connect: (id) => manager.retry(id),
    isWanted: async () => (await getTerminalPreferences()).autoReconnect,
    gaveUp: abandonPortForwards,
    delays: reconnectDelays,
  });
  rememberConnections(store, client);
  const notes = keepSessionNotes(store);
  return Object.assign(manager, {
    /** Finds all that lives in the host. Called once, before anything else. */
    async takeOver(): Promise<void> {
      const known = takeOverSessions({ ...parts, notes, reconnect });
      await Promise.all([known, takeOverPortForwards(known), takeOverSFTPTransfers(known)]);
    },
    /** For lost connections, once there is new hope. */
    reconnectNow,
    ...createServerTools(store),
    ...createTmuxWorkspaces(store),
    ...transfers,
    ...portForwards,
  });
}

/** Every session of the app, and all that runs over them. */
export const sshSessionManager = createSessionManager(sshClient);

const reuseKey = (target: SessionTarget) =>
  target.kind === 'tmux' ? `tmux:${target.remoteSessionName}` : target.kind;
