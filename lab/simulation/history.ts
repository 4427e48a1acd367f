import type { SyncConflictItem, SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import type { Change } from './change-library.ts';

/** What all devices have done, and whether a library has the sum of it. */
export class History {
  private readonly events: Change[] = [];
  /** Names that an answer to a conflict has given up. */
  private readonly givenUp = new Set<string>();
  /** Records whose deletion was given up. */
  private readonly kept = new Set<string>();

  /** Records that others have referred to: deleted elsewhere at the same time, they come back. */
  private readonly used = new Set<string>();

  add(change: Change): void {
    if (change.record) this.events.push(change);
    for (const record of change.uses ?? []) this.used.add(record);
  }

  /** Somebody has changed this version of a record. */
  isBuiltOn(name: string | null): boolean {
    return this.events.some(({ before }) => before === name);
  }

  /** Also when the answer failed: it may have reached the cloud. */
  answer({ key, kind, ...item }: SyncConflictItem, side: 'local' | 'remote'): void {
    const lost = side === 'local' ? item.remoteDetails : item.localDetails;
    const wasDeleted = side === 'local' ? item.remoteDeleted : item.localDeleted;
    if (wasDeleted) this.kept.add(key);
    if (lost.name) this.givenUp.add(String(lost.name));
    // The settings show no values.
    if (kind === 'settings') {
      for (const { record, after } of this.events) {
        if (!record.startsWith('settings/')) continue;
        if (after) this.givenUp.add(after);
        else this.kept.add(record);
      }
    }
  }

  /**
   * Changes that are neither in the library nor given up by an answer. Where a device can't know whether a record was
   * deleted or never seen, it keeps it: after an early client, when several have gone different ways for long, or with a
   * backup from before a record was synced. That stays an exception.
   */
  findLost(library: SyncData, canComeBack: boolean): string[] {
    const names = namesIn(library);
    const lost: string[] = [];
    const cameBack: string[] = [];
    let deletions = 0;
    for (const [record, events] of Map.groupBy(this.events, (event) => event.record)) {
      const current = names.get(record) ?? null;
      const isDeleted = (event: Change) => event.after === null;
      // What a change was made on top of is in it.
      const settled = new Set<string>();
      const settle = (name: string | null) => {
        for (let next = name; next && !settled.has(next); ) {
          settled.add(next);
          next = events.find(({ after }) => after === next)?.before ?? null;
        }
      };
      settle(current);
      for (const name of this.givenUp) if (events.some(({ after }) => after === name)) settle(name);
      // Deleted elsewhere at the same time, it may have been kept. The changes before the deletion are gone with it.
      const isKept = this.kept.has(record) || this.used.has(record);
      if (!current || isKept || canComeBack)
        for (const event of events.filter(isDeleted)) settle(event.before);
      for (const event of events) {
        if (event.after && !settled.has(event.after)) lost.push(`${record}: ${event.after}, now ${current}`);
        if (!isDeleted(event)) continue;
        deletions++;
        if (current && !isKept) cameBack.push(`${record}: deleted, now ${current}`);
      }
    }
    const isException = canComeBack && cameBack.length <= Math.max(3, deletions / 5);
    return isException ? lost : [...lost, ...cameBack];
  }
}

function namesIn(library: SyncData): Map<string, string> {
  const names = new Map<string, string>();
  const kinds = [
    'hosts',
    'credentials',
    'networkProxies',
    'snippets',
    'portForwards',
    'terminalThemes',
  ] as const;
  for (const kind of kinds) {
    for (const { id, name } of library[kind] ?? []) names.set(`${kind}/${id}`, String(name));
  }
  const { terminal = {}, zorvane = {} } = (library.settings ?? {}) as {
    terminal?: { token?: string };
    zorvane?: { profiles?: SyncRecord[] };
  };
  if (terminal.token) names.set('settings/terminal', terminal.token);
  for (const { id, name } of zorvane.profiles ?? []) names.set(`settings/${id}`, String(name));
  return names;
}
