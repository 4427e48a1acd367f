import type { Unlisten } from '#contract/listen.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { pageBeginnings } from '#platform/shared-state.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import { writeMoments } from './moment-in-terminal.ts';
import { type OutputListener, SessionOutputs } from './session-outputs.ts';
import type { SessionStore } from './session-store.ts';

/** Far below `outputCredit`, so no server waits for it, and a typed letter's echo costs no message of its own. */
const acknowledgedTogether = 65_536;

/** What the sessions show in this page. It comes straight from the engine, which calls each screen by its session's id. */
export class TerminalOutputs {
  private readonly sessions: Pick<SessionStore, 'list' | 'get' | 'subscribe'>;
  private readonly outputs = new SessionOutputs();
  /** In UTF-16 units, by session. */
  private readonly unacknowledged = new Map<string, number>();
  /** Screens with more lines above them, which the page doesn't have yet, by session. */
  private readonly shortened = new Map<string, TerminalSize>();
  private isCompleting = false;

  constructor(sessions: Pick<SessionStore, 'list' | 'get' | 'subscribe'>) {
    this.sessions = sessions;
  }

  /** Called once by a page. Whenever it begins, sessions show what they have shown before. */
  start(): Unlisten {
    const module = getVelmoraNativeModule();
    const unlisten = [
      module.listen('onData', async ({ sessionId, screenId, data }) => {
        await this.outputs.append(screenId, writeMoments(data));
        this.acknowledge(screenId, sessionId, data.length);
      }),
      // What came before a screen is on its way no more.
      module.listen('onScreen', async (screen) => {
        const drawn = this.outputs.restore(screen.screenId, { ...screen, text: writeMoments(screen.text) });
        if (screen.hasMore) this.shortened.set(screen.screenId, screen);
        else this.shortened.delete(screen.screenId);
        void this.complete();
        await drawn;
        const connection = this.sessions.get(screen.screenId)?.nativeSessionId;
        if (connection) this.acknowledge(screen.screenId, connection, screen.text.length);
      }),
      module.listen(
        'onScreenLine',
        ({ screenId, text }) => void this.outputs.append(screenId, writeMoments(text)),
      ),
      this.sessions.subscribe(() => this.followSessions()),
      pageBeginnings.listen(() => this.showAll()),
    ];
    this.followSessions();
    this.showAll();
    return () => {
      for (const stop of unlisten) stop();
    };
  }

  private showAll(): void {
    for (const id of this.lastLookedAt()) showScreen(id);
  }

  /** One session after another: beside the lines of forty, those that the user waits for would take forty times as long. */
  private async complete(): Promise<void> {
    if (this.isCompleting) return;
    this.isCompleting = true;
    for (let id = this.nextShortened(); id; id = this.nextShortened()) {
      const screen = this.shortened.get(id);
      const lines = await getVelmoraNativeModule()
        .readLinesAbove(id)
        .catch(() => '');
      // Another screen has come meanwhile, or the session is gone.
      if (!screen || this.shortened.get(id) !== screen) continue;
      this.shortened.delete(id);
      this.outputs.putAbove(id, writeMoments(lines), screen);
    }
    this.isCompleting = false;
  }

  private nextShortened(): string | undefined {
    return this.lastLookedAt().find((id) => this.shortened.has(id));
  }

  private lastLookedAt(): string[] {
    const shownAt = ({ lastFocusedAt }: ManagedSSHSession) => lastFocusedAt ?? 0;
    return [...this.sessions.list()].sort((one, other) => shownAt(other) - shownAt(one)).map(({ id }) => id);
  }

  /** The newest lines as plain text. */
  readRecent(id: string, lines: number): string {
    if (lines < 1) return '';
    const text = this.outputs.read(id, this.sessions.get(id)?.cols);
    return text.split('\n').slice(-Math.trunc(lines)).join('\n');
  }

  /** Calls back at once with the recent output, when there is any. */
  subscribe(id: string, listener: OutputListener): Unlisten {
    return this.outputs.subscribe(id, listener);
  }

  private followSessions(): void {
    const ids = new Set(this.sessions.list().map(({ id }) => id));
    this.outputs.keep(ids);
    for (const id of this.unacknowledged.keys()) if (!ids.has(id)) this.unacknowledged.delete(id);
    for (const id of this.shortened.keys()) if (!ids.has(id)) this.shortened.delete(id);
  }

  /** The server may send as much again. */
  private acknowledge(id: string, connection: string, characters: number): void {
    const drawn = (this.unacknowledged.get(id) ?? 0) + characters;
    const isEnough = drawn >= acknowledgedTogether;
    if (isEnough) getVelmoraNativeModule().acknowledgeOutput(connection, drawn);
    this.unacknowledged.set(id, isEnough ? 0 : drawn);
  }
}

const showScreen = (id: string): void =>
  void getVelmoraNativeModule()
    .showScreen(id)
    .catch(() => {});
