import type { Unlisten } from '../contract/listen.ts';
import type { SessionPurpose } from '../contract/ssh/connection.ts';
import { initialTerminalSize, smallestTerminalSize, type TerminalSize } from '../contract/terminal-size.ts';
import { translateError } from '../core/errors/translate-error.ts';
import { saveKnownHost } from '../core/hosts/known-host-store.ts';
import { i18n } from '../core/localization/i18n.ts';
import { createVelmoraId } from '../core/velmora-id.ts';
import type { ManagedSSHSession, SessionTarget } from './managed-session.ts';
import { type NativeSSHClient, sshClient } from './native-client/ssh-client.ts';
import { noConnection, SessionConnector } from './session-connector.ts';
import type { TransientAuthentication } from './session-login.ts';
import { type OutputListener, SessionOutputs } from './session-outputs.ts';
import { SessionStore } from './session-store.ts';

export interface OpenSessionOptions {
  purpose?: SessionPurpose;
  protocol?: ManagedSSHSession['protocol'];
  /** False: one more session to the same host. */
  reuseExisting?: boolean;
}

/** Opens, drives and closes every session of the app. An id that no longer names a session is never an error. */
export class SSHSessionManager {
  private readonly client: NativeSSHClient;
  private readonly store = new SessionStore();
  private readonly outputs = new SessionOutputs();
  private readonly connector: SessionConnector;

  constructor(client: NativeSSHClient) {
    this.client = client;
    this.connector = new SessionConnector(client, this.store, this.outputs);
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

  /** Gives the session's id at once; how its connection gets on stands in the record. */
  openHostSession(
    hostId: string,
    size: TerminalSize = initialTerminalSize,
    target: SessionTarget = { kind: 'shell' },
    { purpose = 'terminal', protocol = 'ssh', reuseExisting = true }: OpenSessionOptions = {},
  ): string {
    const existing =
      reuseExisting &&
      this.mostRecent(
        (each) =>
          each.hostId === hostId && each.protocol === protocol && reuseKey(each.target) === reuseKey(target),
      );
    if (existing) {
      void this.reuse(existing, purpose, size);
      return existing.id;
    }
    const id = createVelmoraId();
    const now = Date.now();
    this.outputs.open(id);
    this.store.add({
      ...noConnection,
      id,
      purpose,
      protocol,
      hostId,
      host: null,
      status: 'connecting',
      cols: size.cols,
      rows: size.rows,
      createdAt: now,
      updatedAt: now,
      lastFocusedAt: null,
      target,
    });
    void this.connector.connect(id);
    return id;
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
    this.connector.loginOf(id).rememberAnswered(prompt.challenge.questions);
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

  /** The record stays: the user can connect again. */
  async disconnect(id: string): Promise<void> {
    const session = this.store.get(id);
    if (!session) return;
    this.connector.showLine(id, i18n.t('terminal:connection.disconnected'));
    this.store.update(id, { ...noConnection, status: 'disconnected', closeReason: 'user-disconnect' });
    await this.connector.disconnect(session);
  }

  /** Ends the session and forgets all about it. */
  async destroy(id: string): Promise<void> {
    const session = this.store.get(id);
    if (!session) return;
    this.outputs.close(id);
    this.store.remove(id);
    await this.connector.disconnect(session);
    this.connector.forgetLogin(id);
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

export const sshSessionManager = new SSHSessionManager(sshClient);

const reuseKey = (target: SessionTarget) =>
  target.kind === 'tmux' ? `tmux:${target.remoteSessionName}` : target.kind;
