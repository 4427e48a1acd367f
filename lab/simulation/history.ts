import { isDeepStrictEqual } from 'node:util';
import type { SyncConflictItem, SyncData } from '#contract/ssh/sync-data.ts';
import { type Change, textsIn } from './change-library.ts';

const recordOf = (field: string): string => field.slice(0, field.indexOf(' '));

/** What all devices have done, and whether a library has the sum of it. */
export class History {
  private readonly events: Change[] = [];
  /** Texts that an answer to a conflict has given up. */
  private readonly givenUp = new Set<string>();
  /** Records whose deletion was given up. */
  private readonly kept = new Set<string>();
  /** Records that were given up for their deletion. */
  private readonly letGo = new Set<string>();
  /** Records that others have referred to: deleted elsewhere at the same time, they come back. */
  private readonly used = new Set<string>();
  /** What a user has chosen with a whole library, and from which change on others may change it. */
  private readonly chosen: { texts: Map<string, string>; since: number }[] = [];

  get length(): number {
    return this.events.length;
  }

  add(changes: Change[]): void {
    for (const change of changes) {
      if (change.record) this.events.push(change);
      for (const record of change.uses ?? []) this.used.add(record);
    }
  }

  /** Somebody has changed this version of a record. */
  isBuiltOn(text: string | null): boolean {
    return this.events.some(({ before }) => before === text);
  }

  /** Also when the answer failed: it may have reached the cloud. */
  answer({ key, kind, ...item }: SyncConflictItem, side: 'local' | 'remote'): void {
    const [lost, taken] =
      side === 'local' ? [item.remoteDetails, item.localDetails] : [item.localDetails, item.remoteDetails];
    const isDeleted = item.localDeleted || item.remoteDeleted;
    const wasDeleted = side === 'local' ? item.remoteDeleted : item.localDeleted;
    if (wasDeleted) this.kept.add(key);
    else if (isDeleted) {
      // All of it, with its port forwards. Another device may bring back an older version.
      const isFollower = ({ record, uses = [] }: Change) =>
        record.startsWith('portForwards/') && uses.includes(key);
      const gone = new Set([key, ...this.events.filter(isFollower).map(({ record }) => recordOf(record))]);
      for (const { record, after } of this.events) {
        if (after && gone.has(recordOf(record))) this.givenUp.add(after);
      }
      for (const record of gone) this.letGo.add(record);
    }
    for (const [field, text] of Object.entries(lost)) {
      if (isDeleted || !isDeepStrictEqual(text, taken[field as keyof typeof taken])) {
        this.givenUp.add(String(text));
      }
    }
    // The settings show no values.
    if (kind === 'settings') {
      for (const { record, after } of this.events) {
        if (!record.startsWith('settings/')) continue;
        if (after) this.givenUp.add(after);
        else this.kept.add(recordOf(record));
      }
    }
  }

  /**
   * A user has chosen a library, having seen these. It stands against all changes before `since`. Null: the place may have
   * heard of it or not.
   */
  choose(seen: Map<string, string>[], library: Map<string, string>, since: number | null): void {
    for (const [field, text] of seen.flatMap((texts) => [...texts])) {
      if (library.get(field) !== text || since === null) this.givenUp.add(text);
      this.kept.add(recordOf(field));
    }
    for (const field of library.keys()) this.kept.add(recordOf(field));
    const decided = [...library].filter(([field, text]) =>
      seen.some((texts) => !this.leadsTo(field, texts.get(field), text)),
    );
    if (since !== null) this.chosen.push({ texts: new Map(decided), since });
  }

  /** Whoever takes what was made of his own version decides nothing about it. */
  private leadsTo(field: string, from: string | undefined, to: string): boolean {
    if (!from) return !this.events.some(({ record, after }) => record === field && after === null);
    let text: string | null | undefined = to;
    while (text && text !== from) text = this.events.find(({ after }) => after === text)?.before;
    return text === from;
  }

  /**
   * Changes that are neither in the library nor given up by an answer. Where a device can't know whether a record was
   * deleted or never seen, it keeps it: after an early client, when several have gone different ways for long, or with a
   * backup from before a record was synced. That stays an exception.
   */
  findLost(library: SyncData, canComeBack: boolean): string[] {
    const texts = textsIn(library);
    const lost: string[] = canComeBack ? [] : this.findUndone(texts);
    const cameBack: string[] = [];
    let deletions = 0;
    for (const [field, events] of Map.groupBy(this.events, (event) => event.record)) {
      const current = texts.get(field) ?? null;
      if (!current && this.letGo.has(recordOf(field))) continue;
      const isDeleted = (event: Change) => event.after === null;
      // What a change was made on top of is in it.
      const settled = new Set<string>();
      const settle = (text: string | null) => {
        for (let next = text; next && !settled.has(next); ) {
          settled.add(next);
          next = events.find(({ after }) => after === next)?.before ?? null;
        }
      };
      settle(current);
      for (const text of this.givenUp) if (events.some(({ after }) => after === text)) settle(text);
      // Deleted elsewhere at the same time, it may have been kept. The changes before the deletion are gone with it.
      const isKept = this.kept.has(recordOf(field)) || this.used.has(recordOf(field));
      if (!current || isKept || canComeBack)
        for (const event of events.filter(isDeleted)) settle(event.before);
      for (const event of events) {
        if (event.after && !settled.has(event.after)) lost.push(`${field}: ${event.after}, now ${current}`);
        if (!isDeleted(event)) continue;
        deletions++;
        if (current && !isKept) cameBack.push(`${field}: deleted, now ${current}`);
      }
    }
    const isException = canComeBack && cameBack.length <= Math.max(3, deletions / 5);
    return isException ? lost : [...lost, ...cameBack];
  }

  /** What was chosen stands until somebody changes it later, or gives it up. */
  private findUndone(now: Map<string, string>): string[] {
    return this.chosen.flatMap(({ texts, since }) => {
      const later = this.events.slice(since);
      return [...texts]
        .filter(([field, text]) => {
          const isChanged = later.some(({ record, before }) => record === field && before === text);
          const isLetGo = this.givenUp.has(text) || this.letGo.has(recordOf(field));
          return now.get(field) !== text && !isChanged && !isLetGo;
        })
        .map(([field, text]) => `${field}: ${text} was chosen, now ${now.get(field)}`);
    });
  }
}
