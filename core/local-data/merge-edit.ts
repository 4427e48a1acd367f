import { isPlainRecord } from '#core/plain-record.ts';

type Fields = Record<string, unknown>;

/** Fields of a record that mean something only together. The first one says what the others mean. */
export type FieldGroup<Content> = readonly [keyof Content & string, ...(keyof Content & string)[]];

/**
 * What a form leads to when its record may have changed since it opened: the user's changes, and all else as it is
 * stored by now. Stores call it in the transaction that saves. `opened` is what the form would have saved untouched;
 * without one, or when the record is gone, the form counts as a whole. The result has the fields of `edited` and
 * of the groups.
 *
 * Lists of records are joined record by record, other lists and texts count as one value.
 */
export function mergeEdit<Content extends object>(
  stored: Partial<Content> | null,
  opened: Content | null | undefined,
  edited: Content,
  groups: readonly FieldGroup<Content>[] = [],
): Content {
  if (!stored || !opened) return edited;
  const [now, before] = [stored as Fields, opened as Fields];
  const after = edited as Fields;
  // The link drops fields without a value. Those of a group may have got one elsewhere, together with their kind.
  const names = new Set([...Object.keys(edited), ...groups.flat()]);
  const merged: Fields = {};
  for (const name of names) merged[name] = mergeValue(now[name], before[name], after[name]);
  for (const group of groups) {
    const isEdited = group.some((field) => !isSame(opened[field], edited[field]));
    // The user's password belongs to his kind of login, whatever another device has chosen meanwhile.
    if (isEdited && !isSame(stored[group[0]], edited[group[0]])) {
      for (const field of group) merged[field] = edited[field];
    }
  }
  return merged as Content;
}

function mergeValue(stored: unknown, opened: unknown, edited: unknown): unknown {
  if (isSame(opened, edited)) return stored;
  if (isPlainRecord(stored) && isPlainRecord(opened) && isPlainRecord(edited)) {
    return mergeFields(stored, opened, edited);
  }
  if (isRecordList(stored) && isRecordList(opened) && isRecordList(edited)) {
    return mergeLists(stored, opened, edited);
  }
  return edited;
}

function mergeFields(stored: Fields, opened: Fields, edited: Fields): Fields {
  const names = Object.keys({ ...stored, ...edited });
  const merged = names.map((name) => [name, mergeValue(stored[name], opened[name], edited[name])]);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
}

/** The order is the user's when he has changed it, else the stored one. */
function mergeLists(stored: Fields[], opened: Fields[], edited: Fields[]): Fields[] {
  const [now, before, after] = [byKey(stored), byKey(opened), byKey(edited)];
  const isOrderEdited = !isSame(commonKeys(before, after), commonKeys(after, before));
  const [first, second] = isOrderEdited ? [after, now] : [now, after];
  const keys = [...first.keys()];
  let place = 0;
  for (const key of second.keys()) {
    if (!first.has(key)) keys.splice(place, 0, key);
    // What only one list has stays behind its neighbour there.
    place = keys.indexOf(key) + 1;
  }
  return keys.flatMap((key) => {
    const [current, original, change] = [now.get(key), before.get(key), after.get(key)];
    if (current && change) return [original ? mergeFields(current, original, change) : change];
    if (change) return isSame(original, change) ? [] : [change];
    return current && !original ? [current] : [];
  });
}

/** Records without an id are known by what they hold, and equal ones are counted. */
function byKey(list: Fields[]): Map<string, Fields> {
  const records = new Map<string, Fields>();
  for (const record of list) {
    const name = typeof record.id === 'string' ? record.id : JSON.stringify(record);
    let count = 1;
    while (records.has(`${count} ${name}`)) count++;
    records.set(`${count} ${name}`, record);
  }
  return records;
}

const commonKeys = (first: Map<string, Fields>, second: Map<string, Fields>): string[] =>
  [...first.keys()].filter((key) => second.has(key));

const isRecordList = (value: unknown): value is Fields[] =>
  Array.isArray(value) && value.every(isPlainRecord);

/** Both hold what JSON can. The order of fields doesn't count. */
function isSame(first: unknown, second: unknown): boolean {
  if (first === second) return true;
  if (Array.isArray(first) && Array.isArray(second)) {
    return first.length === second.length && first.every((value, index) => isSame(value, second[index]));
  }
  if (!isPlainRecord(first) || !isPlainRecord(second)) return false;
  return Object.keys({ ...first, ...second }).every((name) => isSame(first[name], second[name]));
}
