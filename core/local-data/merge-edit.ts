import { isPlainRecord } from '#contract/plain-record.ts';
import { isSecretField, withoutSecrets } from '#core/secret-fields.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { type Difference, EditConflict, type Opened, type Side } from './edit-conflict.ts';

type Fields = Record<string, unknown>;

/** Fields of a record that mean something only together. */
export type FieldGroup<Content> = readonly (keyof Content & string)[];

/** Who logs in where. A secret belongs to it: nobody has typed it for another server. */
const isOfLogin = (name: string): boolean =>
  /^(address|port|connectMode|proxyId|jumpHostIds|protocol|baseUrl|username|authMode|authType|credentialId)$/.test(
    name,
  ) || isSecretField(name);

/** Whether the form changes any of that. */
export const changesLogin = (opened: object, edited: object): boolean =>
  Object.entries(edited).some(
    ([name, value]) => isOfLogin(name) && !isSameField(value, (opened as Fields)[name]),
  );

/**
 * What a form leads to when its record may have changed since it opened (three-way merge): the user's changes, and all
 * else as it is stored by now. Stores call it in the transaction that saves. `opened` is what the form would have saved
 * untouched; without one the form counts as a whole. Throws an `EditConflict` where the user would undo a change, or
 * the deletion of the record, that he hasn't seen. The result has the fields of `edited` and of the groups.
 *
 * Lists of records are joined record by record, other lists and texts count as one value.
 */
export function mergeEdit<Content extends object>(
  stored: Partial<Content> | null,
  opened: Opened<Content> | null | undefined,
  edited: Content,
  groups: readonly FieldGroup<Content>[] = [],
): Content {
  if (!opened) return edited;
  const decision = new Decision(opened.winner);
  if (!stored) {
    decision.between([], undefined, edited);
    decision.requireAnswer();
    return edited;
  }
  const { content, record = content } = opened;
  const versions = { now: stored, untouched: content, before: record, after: edited } as Versions;
  // The link drops fields without a value. Those of a group may have got one elsewhere, together with the others.
  const ofLogin = Object.keys({ ...stored, ...record }).filter(isOfLogin);
  const names = [...new Set([...Object.keys(edited), ...groups.flat(), ...ofLogin])];
  const merged = mergeFields(versions, names, [], decision, [...groups, names.filter(isOfLogin)]);
  decision.requireAnswer();
  return merged as Content;
}

/** What the user was shown last, in the one page that there is. */
let shown: { id: string; differences: string } | null = null;

/** Takes what both sides have changed, and sees to it that the user has chosen between just that. */
class Decision {
  private readonly winner: Opened<unknown>['winner'];
  private readonly differences: Difference[] = [];

  constructor(winner: Opened<unknown>['winner']) {
    this.winner = winner;
  }

  get side(): Side {
    return typeof this.winner === 'object' && this.winner ? this.winner.side : 'mine';
  }

  between(path: readonly string[], theirs: unknown, mine: unknown): unknown {
    this.differences.push({ path, theirs, mine });
    return this.side === 'theirs' ? theirs : mine;
  }

  requireAnswer(): void {
    const { winner, differences } = this;
    if (differences.length === 0 || winner === 'mine') return;
    const text = JSON.stringify(differences.map(({ path, theirs }) => [path, theirs]));
    if (winner && winner.of === shown?.id && text === shown.differences) return;
    shown = { id: createVelmoraId(), differences: text };
    throw new EditConflict(
      shown.id,
      differences.map((difference) =>
        difference.path.some(isSecretField) ? { path: difference.path } : withoutSecrets(difference),
      ),
    );
  }
}

interface Versions {
  now: Fields;
  /** What the form would save without a change. It may fill in what the record lacks. */
  untouched: Fields;
  before: Fields;
  after: Fields;
}

function mergeFields(
  { now, untouched, before, after }: Versions,
  all: string[],
  path: readonly string[],
  decision: Decision,
  groups: readonly (readonly string[])[],
): Fields {
  const names = new Set(all);
  const merged: Fields = {};
  const isTouched = (name: string) => !isSame(untouched[name], after[name]);
  const isOther = (name: string) => !isSameField(now[name], after[name]);
  for (const group of groups) {
    const fields = group.filter((name) => names.has(name));
    const isTheirs = fields.some((name) => name in now && !isSameField(now[name], before[name]));
    if (!isTheirs || !fields.some((name) => isTouched(name) && isOther(name))) continue;
    for (const name of fields.filter(isOther)) decision.between([...path, name], now[name], after[name]);
    const chosen = decision.side === 'theirs' ? now : after;
    for (const name of fields) {
      merged[name] = chosen[name];
      names.delete(name);
    }
  }
  for (const name of names) {
    merged[name] = isTouched(name)
      ? mergeValue(now[name], before[name], after[name], [...path, name], decision)
      : now[name];
  }
  return merged;
}

function mergeValue(
  stored: unknown,
  opened: unknown,
  edited: unknown,
  path: readonly string[],
  decision: Decision,
): unknown {
  if (isSame(opened, edited)) return stored;
  if (isPlainRecord(stored) && isPlainRecord(opened) && isPlainRecord(edited)) {
    return mergeParts([stored, opened, edited], path, decision);
  }
  if (isRecordList(stored) && isRecordList(opened) && isRecordList(edited)) {
    return mergeLists(stored, opened, edited, path, decision);
  }
  if (isSameField(stored, opened) || isSameField(stored, edited)) return edited;
  return decision.between(path, stored, edited);
}

function mergeParts(
  [now, before, after]: [Fields, Fields, Fields],
  path: readonly string[],
  decision: Decision,
  isTogether = (_: string) => false,
): Fields {
  const names = Object.keys({ ...now, ...after });
  const versions = { now, untouched: before, before, after };
  const merged = mergeFields(versions, names, path, decision, [names.filter(isTogether)]);
  return Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== undefined));
}

/** The order is the user's when he has changed it, else the stored one. */
function mergeLists(
  stored: Fields[],
  opened: Fields[],
  edited: Fields[],
  path: readonly string[],
  decision: Decision,
): Fields[] {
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
    if (current && change)
      return [original ? mergeParts([current, original, change], path, decision, isOfLogin) : change];
    if (current) return original ? [] : [current];
    if (!change || isSame(original, change)) return [];
    return original && decision.between([], undefined, change) === undefined ? [] : [change];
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

/** Some records lack what is empty. */
const isSameField = (first: unknown, second: unknown): boolean => isSame(first ?? '', second ?? '');

/** Both hold what JSON can. The order of fields doesn't count. */
export function isSame(first: unknown, second: unknown): boolean {
  if (first === second) return true;
  if (Array.isArray(first) && Array.isArray(second)) {
    return first.length === second.length && first.every((value, index) => isSame(value, second[index]));
  }
  if (!isPlainRecord(first) || !isPlainRecord(second)) return false;
  return Object.keys({ ...first, ...second }).every((name) => isSame(first[name], second[name]));
}
