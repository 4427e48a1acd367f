import type { Unlisten } from '#contract/listen.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import { terminalOutputToPlainText, withoutFreeRows } from './keyword-highlight/terminal-output-text.ts';
import { type FormerScreen, OutputWindow } from './output-window.ts';

/** Brings a terminal back to its first state. */
export const terminalReset = '\x1bc';

/**
 * `replayed`: older output for a new listener. What programs ask in it was answered when it came. `above`: lines that belong
 * above all others.
 */
export type OutputKind = 'new' | 'replayed' | 'above';

/**
 * A promise tells when the text is drawn or dropped; until then the server may have to wait. `size`: of the terminal that it
 * was made for, when that may be another one.
 */
export type OutputListener = (text: string, kind: OutputKind, size?: TerminalSize) => void | Promise<void>;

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
    await this.tell(id, (listener) => listener(text, 'new'));
  }

  /** Puts this in place of all output. Resolves like `append`. */
  async restore(id: string, screen: FormerScreen): Promise<void> {
    this.windows.get(id)?.begin(screen);
    await this.tell(id, (listener) => listener(`${terminalReset}${screen.text}`, 'replayed', screen));
  }

  /** Older lines than those of the last screen, which was made for a terminal of this size. */
  putAbove(id: string, lines: string, size: TerminalSize): void {
    const window = this.windows.get(id);
    if (!lines || !window) return;
    if (window.former) window.above = lines;
    void this.tell(id, (listener) => listener(lines, 'above', size));
  }

  /** The newest of it as plain text, from a terminal with so many columns. */
  read(id: string, columns?: number): string {
    const window = this.windows.get(id);
    if (!window) return '';
    const above = window.above.slice(-longestRead);
    const output = `${above}${withoutFreeRows(window.former?.text ?? '')}${window.read()}`;
    return terminalOutputToPlainText(output.slice(-longestRead), columns);
  }

  /** The session may open later. */
  subscribe(id: string, listener: OutputListener): Unlisten {
    const listeners = this.listeners.get(id) ?? new Set();
    this.listeners.set(id, listeners.add(listener));
    const window = this.windows.get(id);
    const { former = null, above = '' } = window ?? {};
    const recent = window?.read();
    if (former) void listener(former.text, 'replayed', former);
    if (recent) void listener(recent, 'replayed');
    if (former && above) void listener(above, 'above', former);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.listeners.get(id) === listeners) this.listeners.delete(id);
    };
  }

  private async tell(id: string, bring: (listener: OutputListener) => void | Promise<void>): Promise<void> {
    const listeners = [...(this.listeners.get(id) ?? [])];
    await Promise.allSettled(listeners.map(async (listener) => bring(listener)));
  }
}
