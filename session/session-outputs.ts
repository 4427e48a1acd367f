import type { Unlisten } from '#contract/listen.ts';
import { OutputWindow } from './output-window.ts';

/** Brings a terminal back to its first state. */
export const terminalReset = '\x1bc';

/**
 * A promise tells when the text is drawn or dropped; until then the server may have to wait.
 * `replayed`: older output for a new listener. What programs ask in it was answered when it came.
 */
export type OutputListener = (text: string, replayed: boolean) => void | Promise<void>;

/** The recent output of every session, and who wants to hear more. */
export class SessionOutputs {
  private readonly windows = new Map<string, OutputWindow>();
  private readonly listeners = new Map<string, Set<OutputListener>>();

  open(id: string): void {
    this.windows.set(id, new OutputWindow());
  }

  close(id: string): void {
    this.windows.delete(id);
    this.listeners.delete(id);
  }

  /** Resolves when no listener needs the text any more. */
  async append(id: string, text: string): Promise<void> {
    const window = this.windows.get(id);
    if (!window || !text) return;
    window.append(text);
    await this.tell(id, text);
  }

  clear(id: string): void {
    this.windows.get(id)?.clear();
    void this.tell(id, terminalReset);
  }

  read(id: string): string {
    return this.windows.get(id)?.read() ?? '';
  }

  /** The session may open later. */
  subscribe(id: string, listener: OutputListener): Unlisten {
    const listeners = this.listeners.get(id) ?? new Set();
    this.listeners.set(id, listeners.add(listener));
    const recent = this.read(id);
    if (recent) void listener(recent, true);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.listeners.get(id) === listeners) this.listeners.delete(id);
    };
  }

  private async tell(id: string, text: string): Promise<void> {
    const listeners = [...(this.listeners.get(id) ?? [])];
    await Promise.allSettled(listeners.map(async (listener) => listener(text, false)));
  }
}
