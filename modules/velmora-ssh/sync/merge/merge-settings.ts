import { isDeepStrictEqual } from 'node:util';
import type { SyncRecord } from '#contract/ssh/sync-data.ts';
import { mergeRecord } from './merge-records.ts';

type Settings = Record<string, unknown>;
type Side = 'local' | 'remote';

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
): MergedSettings {
  if (!local || !remote) return { settings: local ?? remote ?? null, fields: [] };
  const fields: string[] = [];

  function mergeValue(path: string[], before: unknown, here: unknown, there: unknown): unknown {
    if (isDeepStrictEqual(here, there) || isDeepStrictEqual(before, there)) return here;
    if (isDeepStrictEqual(before, here) || path[0] === 'updatedAt') return there;
    if (isSettings(here) && isSettings(there)) {
      return mergeParts(path, isSettings(before) ? before : {}, here, there);
    }
    const list = mergeLists(before, here, there);
    if (list) return list;
    fields.push(path.join('.'));
    return choice === 'local' ? here : there;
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

/** Null when they are no lists of records, or when both sides have changed the same record. */
function mergeLists(before: unknown, here: unknown, there: unknown): SyncRecord[] | null {
  if (!isRecordList(here) || !isRecordList(there)) return null;
  const old = isRecordList(before) ? before : [];
  const isOrderOurs = !isDeepStrictEqual(commonIds(old, here), commonIds(here, old));
  const [first, second] = isOrderOurs ? [here, there] : [there, here];
  const merged: SyncRecord[] = [];
  for (const id of new Set([...first, ...second].map((record) => record.id))) {
    const find = (list: SyncRecord[]) => list.find((record) => record.id === id);
    const result = mergeRecord({ base: find(old), local: find(here), remote: find(there) });
    if ('conflict' in result) return null;
    if (result.merged) merged.push(result.merged);
  }
  return merged;
}

/** In the order of the first list. */
const commonIds = (first: SyncRecord[], second: SyncRecord[]): string[] =>
  first.map(({ id }) => id).filter((id) => second.some((record) => record.id === id));

const isSettings = (value: unknown): value is Settings =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const isRecordList = (value: unknown): value is SyncRecord[] =>
  Array.isArray(value) && value.every((item) => isSettings(item) && typeof item.id === 'string');
