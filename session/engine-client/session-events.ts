import type { Unlisten } from '#contract/listen.ts';
import type { SessionClosed, SessionOutput } from '#contract/ssh/session.ts';

export type NativeSessionEvent = SessionOutput | SessionClosed;

type Listener = (event: NativeSessionEvent) => void;

/** Early output that is kept for the first listener, in UTF-16 units. */
const earlyOutputLimit = 1_048_576;

/** How long the late events of an ended session are dropped, in milliseconds. */
const muteTime = 60_000;
const mutedLimit = 512;

/**
 * Brings output and close of each connection to its listeners. What arrives before anyone listens waits for the
 * first listener; what arrives after the end is dropped.
 */
export class SessionEvents {
  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly early = new Map<string, { events: NativeSessionEvent[]; characters: number }>();
  /** Connection id to the time when it is forgotten, in the order in which they ended. */
  private readonly muted = new Map<string, number>();

  handleNativeEvent(event: NativeSessionEvent): void {
    const id = event.sessionId;
    if (this.isSessionMuted(id)) return;
    const listeners = this.listeners.get(id);
    if (!listeners) {
      this.keep(event);
      return;
    }
    for (const listener of listeners) listener(event);
    if (event.stream === 'status') this.end(id);
  }

  subscribe(id: string, listener: Listener): Unlisten {
    this.unmute(id);
    const listeners = this.listeners.get(id) ?? new Set();
    this.listeners.set(id, listeners.add(listener));
    const waiting = this.early.get(id)?.events ?? [];
    this.early.delete(id);
    for (const event of waiting) listener(event);
    if (waiting.some((event) => event.stream === 'status')) this.end(id);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.listeners.get(id) === listeners) this.end(id);
    };
  }

  /** Nobody wants to hear of this session any more. */
  end(id: string): void {
    this.listeners.delete(id);
    this.early.delete(id);
    this.muteSession(id);
  }

  unmute(id: string): void {
    this.muted.delete(id);
  }

  muteSession(id: string): void {
    const now = Date.now();
    this.muted.set(id, now + muteTime);
    for (const [each, expiry] of this.muted) {
      if (expiry <= now || this.muted.size > mutedLimit) this.muted.delete(each);
    }
  }

  isSessionMuted(id: string): boolean {
    const expiry = this.muted.get(id);
    if (expiry === undefined) return false;
    if (expiry > Date.now()) return true;
    this.muted.delete(id);
    return false;
  }

  private keep(event: NativeSessionEvent): void {
    const queue = this.early.get(event.sessionId) ?? { events: [], characters: 0 };
    this.early.set(event.sessionId, queue);
    queue.events.push(event);
    queue.characters += event.data.length;
    while (queue.characters > earlyOutputLimit && queue.events.length > 1) {
      queue.characters -= queue.events.shift()?.data.length ?? 0;
    }
  }
}
