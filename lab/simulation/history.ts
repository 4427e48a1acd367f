import { isDeepStrictEqual } from 'node:util';
import type { SyncConflictItem, SyncData } from '#contract/ssh/sync-data.ts';
import { type Change, textsIn } from './change-library.ts';

const recordOf = (field: string): string => field.slice(0, field.indexOf(' '));
const kindOf = (field: string): string => field.slice(0, field.indexOf('/'));

/** By field: the text that has to stand, "any" for a record that stays, null for one that is gone. */
type Decisions = Map<string, string | null>;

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
  /** The last decision about each field, and from which change on others may change it. */
  private readonly decisions = new Map<string, { text: string | null; since: number }>();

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

  /** Also when the answer failed: it may have reached the cloud. Returns what has to stand once it has arrived. */
  answer({ key, kind, ...item }: SyncConflictItem, side: 'local' | 'remote'): Decisions {
    const [lost, taken] =
      side === 'local' ? [item.remoteDetails, item.localDetails] : [item.localDetails, item.remoteDetails];
    const isDeleted = item.localDeleted || item.remoteDeleted;
    const wasDeleted = side === 'local' ? item.remoteDeleted : item.localDeleted;
    const decided: Decisions = new Map();
    // All of it, with its port forwards. Another device may bring back an older version.
    const isFollower = ({ record, uses = [] }: Change) =>
      record.startsWith('portForwards/') && uses.includes(key);
    const related = new Set([key, ...this.events.filter(isFollower).map(({ record }) => recordOf(record))]);
    for (const { record, after } of isDeleted ? this.events : []) {
      if (!related.has(recordOf(record))) continue;
      this.decisions.delete(record);
      if (wasDeleted) continue;
      if (after) this.givenUp.add(after);
      this.letGo.add(recordOf(record));
      if (recordOf(record) === key) decided.set(record, null);
    }
    if (wasDeleted) {
      this.kept.add(key);
      decided.set(`${key} name`, 'any');
    }
    // Whoever is asked about a field sees a record that is there.
    for (const [field, { text }] of this.decisions) {
      if (text === null && recordOf(field) === key) this.decisions.delete(field);
    }
    for (const [field, text] of Object.entries(lost)) {
      const other = taken[field as keyof typeof taken];
      if (!isDeleted && isDeepStrictEqual(text, other)) continue;
      this.givenUp.add(String(text));
      if (!isDeleted) decided.set(`${key} ${field}`, String(other));
    }
    // The settings show no values.
    if (kind === 'settings') {
      for (const { record, after } of this.events) {
        if (!record.startsWith('settings/')) continue;
        if (after) this.givenUp.add(after);
        else this.kept.add(recordOf(record));
        this.decisions.delete(record);
      }
    }
    this.decide(decided, null);
    return decided;
  }

  /** `since` null: nobody knows whether it has arrived. */
  decide(decided: Decisions, since: number | null): void {
    for (const [field, text] of decided) {
      if (since === null) this.decisions.delete(field);
      else this.decisions.set(field, { text, since });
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
    // What an early client doesn't know stays here until somebody else's snapshot comes, and is given up all the same.
    const kindsInCloud = new Set([...(seen.at(-1)?.keys() ?? [])].map(kindOf));
    for (const [field, text] of since === 0 ? library : [])
      if (!kindsInCloud.has(kindOf(field))) this.givenUp.add(text);
    // Where the cloud stays as it is, others may know that the text was given up long ago.
    const isOld = (text: string) => since === 0 && this.givenUp.has(text);
    const decided = [...library].filter(
      ([field, text]) => !isOld(text) && seen.some((texts) => !this.leadsTo(field, texts.get(field), text)),
    );
    // What may have arrived may still take the place of what this device has.
    const possible = since === null ? [library, ...seen] : [library];
    for (const [field, { text }] of this.decisions) {
      if (possible.some((texts) => (texts.get(field) ?? null) !== text)) this.decisions.delete(field);
    }
    const gone = since
      ? seen.flatMap((texts) => [...texts.keys()].filter((field) => !library.has(field)))
      : [];
    this.decide(new Map([...decided, ...gone.map((field) => [field, null] as const)]), since);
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

  /** What was decided stands until somebody changes it later, or decides otherwise. */
  private findUndone(now: Map<string, string>): string[] {
    return [...this.decisions].flatMap(([field, { text, since }]) => {
      const current = now.get(field) ?? null;
      const isAsDecided = text === 'any' ? current : current === text;
      const events = this.events.filter(({ record }) => record === field);
      // Of other fields no change is known.
      if (isAsDecided || events.length === 0) return [];
      const isChanged = this.events
        .slice(since)
        .some(({ record, before, after }) => record === field && (text === 'any' ? !after : before === text));
      // What is in use comes back, and a port forward goes with its host.
      const isExcused = current ? this.used.has(recordOf(field)) : this.letGo.has(recordOf(field));
      return isChanged || isExcused ? [] : [`${field}: ${text} was decided, now ${current}`];
    });
  }
}
