/*
 * Passes the session engine's calls on to the native module and hands the module's events to
 * whoever listens. The private `module()` is the gate for both: the first call through it looks
 * the module up and attaches the event handlers, and later calls reuse it. Output and close events
 * go through the shared `SessionEvents`, while screens, latency, prompts and banners go to sets of
 * listeners held here. Subscribing just fills those sets and doesn't look the module up, so a
 * listener may be added before the platform is there.
 */
import type { Unlisten } from '#contract/listen.ts';
import type { SessionMarks, SSHConnectionConfig } from '#contract/ssh/connection.ts';
import type { ScreenState, ShownScreen } from '#contract/ssh/screens.ts';
import type { AskingServer, NativeSession, Questions, SessionLatency } from '#contract/ssh/session.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { connectionError } from './connect-errors.ts';
import { getVelmoraNativeModule } from './native-module.ts';
import { type NativeSessionEvent, SessionEvents } from './session-events.ts';
import { logged, logSSH, safeConfig } from './ssh-log.ts';

/** Far below `outputCredit`, so no server waits for it, and a typed letter's echo costs no message of its own. */
const acknowledgedTogether = 65_536;

/** What a server says before the login. */
export interface BannerEvent {
  requestId: string;
  message: string;
}

/** Questions of a server while `connect` waits. */
export interface AuthenticationPromptEvent extends Questions {
  server: AskingServer;
  requestId: string;
  /**
   * Goes back to the module in `respondToChallenge` or `cancelChallenge`, to say which question is
   * meant.
   */
  challengeId: string;
  name: string;
  instruction: string;
}

/**
 * The one way from the session engine to the native module. The module is looked up at the first call, as the platform
 * may come after this file; without it every call fails with `NativeSSHUnavailableError`.
 */
export class NativeSSHClient {
  /**
   * Stays null until the lookup has succeeded, so a call that came too early doesn't spoil the
   * later ones.
   */
  private connected: VelmoraSSHModule | null = null;
  private readonly sessions = new SessionEvents();
  /**
   * Characters drawn but not yet acknowledged, by session id. Between calls a count stays below
   * `acknowledgedTogether`.
   */
  private readonly unacknowledged = new Map<string, number>();
  private readonly screenListeners = new Set<(screen: ShownScreen) => void>();
  private readonly latencyListeners = new Set<(event: SessionLatency) => void>();
  private readonly promptListeners = new Set<(event: AuthenticationPromptEvent) => void>();
  private readonly bannerListeners = new Set<(event: BannerEvent) => void>();

  /** Fails with `SSHHostKeyError` or `SSHAuthenticationError` where the user can help. */
  async connect(config: SSHConnectionConfig & SessionMarks): Promise<NativeSession> {
    // The configuration can hold a password and a private key, so it must not be logged directly.
    logSSH('connect:start', safeConfig(config));
    return logged('connect:failed', async () => {
      const result = await this.module().connect(config);
      // The module reports a refused connection as a value, not as a rejection. Throwing inside
      // `logged` gets it logged like any other failure.
      if (!result.ok) throw connectionError(result.error);
      // Latency events of a muted id are dropped, so the mute is lifted before the caller learns
      // the id.
      this.sessions.unmute(result.session.id);
      logSSH('connect:success', result.session);
      return result.session;
    });
  }

  async detectOS(id: string): Promise<string> {
    // Blanks and line breaks around the answer are cut off, so an answer of nothing else becomes
    // an empty string.
    return logged('os:detect:failed', async () => (await this.module().detectOS(id)).trim());
  }

  async write(id: string, text: string): Promise<void> {
    return logged('write:failed', () => this.module().write(id, text));
  }

  async resize(id: string, cols: number, rows: number): Promise<void> {
    logSSH('resize', { sessionId: id, cols, rows });
    return logged('resize:failed', () => this.module().resize(id, cols, rows));
  }

  async disconnect(id: string): Promise<void> {
    logSSH('disconnect', { sessionId: id });
    // Comes before the native call, so it takes effect even when that call fails.
    this.sessions.end(id);
    return logged('disconnect:failed', () => this.module().disconnect(id));
  }

  /** The server may send as much again. */
  acknowledgeOutput(id: string, characters: number): void {
    // After 40,000 and then 30,000 characters the sum is 70,000, which reaches 65,536 and is
    // acknowledged in one message. The 40,000 alone were just remembered.
    const drawn = (this.unacknowledged.get(id) ?? 0) + characters;
    if (drawn >= acknowledgedTogether) this.module().acknowledgeOutput(id, drawn);
    // The whole sum was acknowledged, so counting restarts at 0 and not at what exceeded the
    // threshold.
    this.unacknowledged.set(id, drawn >= acknowledgedTogether ? 0 : drawn);
  }

  async listScreens(): Promise<ScreenState[]> {
    return this.module().listScreens();
  }

  /** It comes to those who have subscribed to screens. */
  async showScreen(id: string): Promise<void> {
    await this.module().showScreen(id);
  }

  async writeToScreen(id: string, text: string): Promise<void> {
    await this.module().writeToScreen(id, text);
  }

  async forgetScreen(id: string): Promise<void> {
    await this.module().forgetScreen(id);
  }

  async respondToChallenge(challengeId: string, answers: string[]): Promise<void> {
    await this.module().respondToChallenge(challengeId, answers);
  }

  async cancelChallenge(challengeId: string): Promise<void> {
    await this.module().cancelChallenge(challengeId);
  }

  /** The first listener also gets what came before it, during this call. */
  subscribe(id: string, listener: (event: NativeSessionEvent) => void): Unlisten {
    return this.sessions.subscribe(id, listener);
  }

  subscribeLatency(listener: (event: SessionLatency) => void): Unlisten {
    return add(this.latencyListeners, listener);
  }

  subscribeAuthenticationPrompts(listener: (event: AuthenticationPromptEvent) => void): Unlisten {
    return add(this.promptListeners, listener);
  }

  subscribeBanners(listener: (event: BannerEvent) => void): Unlisten {
    return add(this.bannerListeners, listener);
  }

  subscribeScreens(listener: (screen: ShownScreen) => void): Unlisten {
    return add(this.screenListeners, listener);
  }

  private module(): VelmoraSSHModule {
    if (this.connected) return this.connected;
    const module = getVelmoraNativeModule();
    module.listen('onData', (event) => this.sessions.handleNativeEvent(event));
    module.listen('onClose', (event) => {
      // Without this the count of a closed session would stay in the map.
      this.unacknowledged.delete(event.sessionId);
      this.sessions.handleNativeEvent(event);
    });
    module.listen('onScreen', (screen) => tell(this.screenListeners, screen));
    module.listen('onLatency', (event) => {
      if (!this.sessions.isSessionMuted(event.sessionId)) tell(this.latencyListeners, event);
    });
    module.listen('onChallenge', (event) => {
      // The ids stand beside the payload in the native event. Listeners get them merged with it
      // into one flat object.
      const { requestId } = event;
      if (event.type === 'banner') tell(this.bannerListeners, { requestId, ...event.payload });
      else tell(this.promptListeners, { requestId, challengeId: event.challengeId, ...event.payload });
    });
    this.connected = module;
    return module;
  }
}

export const sshClient = new NativeSSHClient();

/**
 * A listener added twice is held once, and the first `Unlisten` removes it.
 */
function add<Listener>(listeners: Set<Listener>, listener: Listener): Unlisten {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function tell<Event>(listeners: Set<(event: Event) => void>, event: Event): void {
  for (const listener of listeners) listener(event);
}
