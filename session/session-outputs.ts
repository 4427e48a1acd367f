import type { Unlisten } from '#contract/listen.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { terminalOutputToPlainText, withoutFreeRows } from './keyword-highlight/terminal-output-text.ts';
import { type FormerScreen, OutputWindow } from './output-window.ts';

/** Brings a terminal back to its first state. */
export const terminalReset = '\x1bc';

/**
 * A promise tells when the text is drawn or dropped; until then the server may have to wait.
 * `replayed`: older output for a new listener. What programs ask in it was answered when it came. `size`: of the
 * terminal that it was made for, when that may be another one.
 */
export type OutputListener = (text: string, replayed: boolean, size?: TerminalSize) => void | Promise<void>;

/** More than the assistant ever gets to see. What a server prints may take long to lay out. */
const longestRead = 200_000;

/** The recent output of every session, and who wants to hear more. */
export class SessionOutputs {
  private readonly windows = new Map<string, OutputWindow>();
  private readonly listeners = new Map<string, Set<OutputListener>>();

  /** There are these sessions now, and no others. */
  keep(ids: ReadonlySet<string>): void {
    for (const id of this.windows.keys()) {
      if (ids.has(id)) continue;
      this.windows.delete(id);
      this.listeners.delete(id);
    }
    for (const id of ids) if (!this.windows.has(id)) this.windows.set(id, new OutputWindow());
  }

  /** Resolves when no listener needs the text any more. */
  async append(id: string, text: string): Promise<void> {
    const window = this.windows.get(id);
    if (!window || !text) return;
    window.append(text);
    await this.tell(id, (listener) => listener(text, false));
  }

  /** Puts this in place of all output. Resolves like `append`. */
  async restore(id: string, screen: FormerScreen): Promise<void> {
    this.windows.get(id)?.begin(screen);
    await this.tell(id, (listener) => listener(`${terminalReset}${screen.text}`, true, screen));
  }

  /** The screen that the output of a session goes on from. */
  former(id: string): FormerScreen | null {
    return this.windows.get(id)?.former ?? null;
  }

  /** Puts older lines above this screen, unless another or too much output has followed it. */
  putAbove(id: string, screen: FormerScreen, lines: string): void {
    const window = this.windows.get(id);
    if (!lines || !window || window.former !== screen) return;
    window.former = { ...screen, text: lines + screen.text };
    for (const listener of this.listeners.get(id) ?? []) this.replay(window, listener, terminalReset);
  }

  /** The newest of it as plain text, from a terminal with so many columns. */
  read(id: string, columns?: number): string {
    const window = this.windows.get(id);
    if (!window) return '';
    const output = `${withoutFreeRows(window.former?.text ?? '')}${window.read()}`;
    return terminalOutputToPlainText(output.slice(-longestRead), columns);
  }

  /** The session may open later. */
  subscribe(id: string, listener: OutputListener): Unlisten {
    const listeners = this.listeners.get(id) ?? new Set();
    this.listeners.set(id, listeners.add(listener));
    const window = this.windows.get(id);
    if (window) this.replay(window, listener);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.listeners.get(id) === listeners) this.listeners.delete(id);
    };
  }

  private replay(window: OutputWindow, listener: OutputListener, beginning = ''): void {
    const { former } = window;
    if (former) void listener(beginning + former.text, true, former);
    const recent = window.read();
    if (recent) void listener(recent, true);
  }

  private async tell(id: string, bring: (listener: OutputListener) => void | Promise<void>): Promise<void> {
    const listeners = [...(this.listeners.get(id) ?? [])];
    await Promise.allSettled(listeners.map(async (listener) => bring(listener)));
  }
}
