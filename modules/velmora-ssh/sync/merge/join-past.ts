import type { SyncPast } from '#contract/ssh/sync.ts';
import type { SyncRecord } from '#contract/ssh/sync-data.ts';
import { type Library, listKinds, readBase } from './library.ts';
import { differingFields, mergeRecord, type Versions } from './merge-records.ts';
import { mergeSettings } from './merge-settings.ts';

/**
 * Two devices that have each joined the other's changes come from both snapshots, not from one of them. What stands for
 * their past is these two joined in turn.
 */
export function joinPast({ snapshots, origin }: SyncPast, local: Library): Library {
  const [first, ...others] = snapshots.map((data) => readBase(data, local));
  const start = origin && readBase(origin, local);
  let joined = first ?? emptyLibrary();
  for (const other of others) {
    const next = emptyLibrary();
    for (const kind of listKinds) {
      for (const key of new Set([...joined[kind].keys(), ...other[kind].keys()])) {
        const versions = {
          base: start?.[kind].get(key),
          local: joined[kind].get(key),
          remote: other[kind].get(key),
        };
        const result = mergeRecord(versions);
        const record = 'merged' in result ? result.merged : unlikeAny(result.conflict);
        if (record) next[kind].set(key, record);
      }
    }
    joined = next;
  }
  return joined;
}

export function joinPastSettings({ snapshots, origin }: SyncPast): Record<string, unknown> | null {
  const [first = null, ...others] = snapshots.map(({ settings = null }) => settings);
  return others.reduce(
    (joined, settings) => mergeSettings(origin?.settings, joined, settings, 'local').settings,
    first,
  );
}

/** Each side had to choose between the two versions: when they chose differently, the user is asked. */
function unlikeAny({ local, remote }: Versions): SyncRecord {
  const fields = local && remote ? differingFields(local, remote) : ['isKept'];
  const open = Object.fromEntries(fields.map((field) => [field, { isUndecided: true }]));
  return { ...((local ?? remote) as SyncRecord), ...open };
}

const emptyLibrary = (): Library =>
  Object.fromEntries(listKinds.map((kind) => [kind, new Map()])) as unknown as Library;
