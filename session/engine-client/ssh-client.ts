import type { Unlisten } from '#contract/listen.ts';
import type { SessionMarks, SSHConnectionConfig } from '#contract/ssh/connection.ts';
import type { NativeSession, ServerQuestions, SessionClosed, SessionLatency } from '#contract/ssh/session.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { connectionError } from './connect-errors.ts';
import { getVelmoraNativeModule } from './native-module.ts';
import { SessionEvents } from './session-events.ts';
import { logged } from './ssh-log.ts';

/** What a server says before the login. */
export interface BannerEvent {
  requestId: string;
  message: string;
}

/** Questions of a server while `connect` waits. */
export interface AuthenticationPromptEvent extends ServerQuestions {
  requestId: string;
  challengeId: string;
}

/**
 * The session manager's way to the engine, for all but output: that goes straight to the page. The engine is
 * looked up at the first call, as the platform may come after this file; without it every call fails with
 * `NativeSSHUnavailableError`.
 */
export class NativeSSHClient {
  private connected: VelmoraSSHModule | null = null;
  private readonly sessions = new SessionEvents();
  private readonly latencyListeners = new Set<(event: SessionLatency) => void>();
  private readonly promptListeners = new Set<(event: AuthenticationPromptEvent) => void>();
  private readonly bannerListeners = new Set<(event: BannerEvent) => void>();

  /** Fails with `SSHHostKeyError` or `SSHAuthenticationError` where the user can help. */
  async connect(config: SSHConnectionConfig & SessionMarks): Promise<NativeSession> {
    const result = await this.module().connect(config);
    if (!result.ok) throw connectionError(result.error);
    this.sessions.unmute(result.session.id);
    return result.session;
  }

  async detectOS(id: string): Promise<string> {
    return logged('os:detect:failed', async () => (await this.module().detectOS(id)).trim());
  }

  async write(id: string, text: string): Promise<void> {
    return logged('write:failed', () => this.module().write(id, text));
  }

  async resize(id: string, cols: number, rows: number): Promise<void> {
    return logged('resize:failed', () => this.module().resize(id, cols, rows));
  }

  async disconnect(id: string): Promise<void> {
    this.sessions.end(id);
    return logged('disconnect:failed', () => this.module().disconnect(id));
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

  /** Hears of the connection's end, also when that has come before: then during this call. */
  subscribeClose(id: string, listener: (event: SessionClosed) => void): Unlisten {
    return this.sessions.subscribe(id, (event) => event.stream === 'status' && listener(event));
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

  private module(): VelmoraSSHModule {
    if (this.connected) return this.connected;
    const module = getVelmoraNativeModule();
    module.listen('onClose', (event) => this.sessions.handleNativeEvent(event));
    module.listen('onLatency', (event) => {
      if (!this.sessions.isSessionMuted(event.sessionId)) tell(this.latencyListeners, event);
    });
    module.listen('onChallenge', (event) => {
      const { requestId } = event;
      if (event.type === 'banner') tell(this.bannerListeners, { requestId, ...event.payload });
      else tell(this.promptListeners, { requestId, challengeId: event.challengeId, ...event.payload });
    });
    this.connected = module;
    return module;
  }
}

function add<Listener>(listeners: Set<Listener>, listener: Listener): Unlisten {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function tell<Event>(listeners: Set<(event: Event) => void>, event: Event): void {
  for (const listener of listeners) listener(event);
}
