import type { Unlisten } from '../contract/listen.ts';
import type { ManagedSSHSession } from './managed-session.ts';

/** The records of all sessions, for the life of the app. */
export class SessionStore {
  private readonly sessions = new Map<string, ManagedSSHSession>();
  private readonly listeners = new Set<() => void>();
  private snapshot: readonly ManagedSSHSession[] = [];

  get(id: string): ManagedSSHSession | null {
    return this.sessions.get(id) ?? null;
  }

  /** Newest first; the same list until something changes. */
  list(): readonly ManagedSSHSession[] {
    return this.snapshot;
  }

  add(session: ManagedSSHSession): void {
    this.sessions.set(session.id, session);
    this.changed();
  }

  /** Does nothing for a session that is gone. */
  update(id: string, changes: Partial<ManagedSSHSession>): void {
    const session = this.sessions.get(id);
    if (!session) return;
    this.sessions.set(id, { ...session, ...changes, updatedAt: Date.now() });
    this.changed();
  }

  remove(id: string): void {
    this.sessions.delete(id);
    this.changed();
  }

  subscribe(listener: () => void): Unlisten {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private changed(): void {
    this.snapshot = [...this.sessions.values()].sort((one, other) => other.createdAt - one.createdAt);
    for (const listener of this.listeners) listener();
  }
}
