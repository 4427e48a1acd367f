import { isDeepStrictEqual } from 'node:util';
import type { SyncRecord } from '#contract/ssh/sync-data.ts';
import type { Records } from './library.ts';
import { type Decided, mergeRecord } from './merge-records.ts';

type Settings = Record<string, unknown>;
type Side = 'local' | 'remote';

/** Nobody is asked which bastion shows, nor when something was changed. */
const isQuietPath = (path: string[]): boolean =>
  path.at(-1) === 'updatedAt' || path.join('.') === 'zorvane.activeProfileId';

export interface MergedSettings {
  settings: Settings | null;
  /** Paths of what both sides have set to something else. */
  fields: string[];
}

/** Without a choice, what both sides have changed stands as in the cloud. */
export function mergeSettings(
  base: Settings | null | undefined,
  local: Settings | null | undefined,
  remote: Settings | null | undefined,
  choice: Side | undefined,
  isDecided: Decided = () => false,
): MergedSettings {
  if (!local || !remote) return { settings: local ?? remote ?? null, fields: [] };
  const fields: string[] = [];

  function mergeValue(path: string[], before: unknown, here: unknown, there: unknown): unknown {
    if (isDeepStrictEqual(here, there)) return here;
    if (isSettings(here) && isSettings(there)) {
      return mergeParts(path, isSettings(before) ? before : {}, here, there);
    }
    const isQuiet = isQuietPath(path);
    const isWanted = (side: Side) => isDecided(side, [path.join('.')]);
    const isNew = (value: unknown, side: Side) =>
      !isDeepStrictEqual(before, value) || (!isQuiet && value !== undefined && isWanted(side));
    if (!isNew(there, 'remote')) return here;
    if (!isNew(here, 'local') || isQuiet) return there;
    const lists = mergeLists({ before, here, there }, choice, isWanted);
    if (!lists || lists.isOpen) fields.push(path.join('.'));
    return lists ? lists.merged : choice === 'local' ? here : there;
  }

  function mergeParts(path: string[], before: Settings, here: Settings, there: Settings): Settings {
    const names = Object.keys({ ...here, ...there });
    const entries = names.map((name) => {
      const value = mergeValue([...path, name], before[name], here[name], there[name]);
      return [name, value] as const;
    });
    return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
  }

  return { settings: mergeParts([], base ?? {}, local, remote), fields };
}

/** Null when they are no lists of records. The choice is only about records that both sides have changed. */
function mergeLists(
  { before, here, there }: Record<'before' | 'here' | 'there', unknown>,
  choice: Side = 'remote',
  isDecided: Decided,
): { merged: Settings[]; isOpen: boolean } | null {
  if (!isRecordList(here) || !isRecordList(there)) return null;
  const [old, local, remote] = [isRecordList(before) ? before : [], here, there].map(byKey) as [
    Records,
    Records,
    Records,
  ];
  const isOrderOurs = !isDeepStrictEqual(commonKeys(old, local), commonKeys(local, old));
  const [first, second] = isOrderOurs ? [local, remote] : [remote, local];
  const merged: Settings[] = [];
  let isOpen = false;
  const keys = [...first.keys()];
  let place = 0;
  for (const key of second.keys()) {
    if (!first.has(key)) keys.splice(place, 0, key);
    // What only one side has stays behind its neighbour there: an edited record without an id is a new one.
    const next = keys.indexOf(key, place);
    place = (next < 0 ? keys.indexOf(key) : next) + 1;
  }
  for (const key of keys) {
    const versions = { base: old.get(key), local: local.get(key), remote: remote.get(key) };
    const result = mergeRecord(versions, isDecided);
    if ('conflict' in result) isOpen = true;
    const record = 'conflict' in result ? result.conflict[choice] : result.merged;
    if (record) merged.push(record);
  }
  return { merged, isOpen };
}

/** Records without an id are known by what they hold: an edited one is another one. */
function byKey(list: Settings[]): Records {
  const records: Records = new Map();
  for (const record of list) {
    let key = typeof record.id === 'string' ? record.id : JSON.stringify(record);
    while (records.has(key)) key += '+';
    records.set(key, record as SyncRecord);
  }
  return records;
}

/** In the order of the first list. */
const commonKeys = (first: Records, second: Records): string[] =>
  [...first.keys()].filter((key) => second.has(key));

const isSettings = (value: unknown): value is Settings =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const isRecordList = (value: unknown): value is Settings[] => Array.isArray(value) && value.every(isSettings);
