/*
 * Turns a disagreement between two sides into an item the user can decide on, either for one
 * record or for the settings as a whole. Both exported functions first work out which fields
 * differ. They then build a readable text of those for each side and hash the raw values of both
 * into a digest. Values that must not be shown still go into that hash, so the digest changes with
 * them while the item gives only their field names.
 */
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import {
  comparedFields,
  comparedSettings,
  namingFields,
  type SyncConflictField,
  secretFields,
} from '#contract/ssh/sync-conflict-fields.ts';
import type { SyncConflictDetails, SyncConflictItem, SyncKind, SyncRecord } from '#contract/ssh/sync-data.ts';
import type { Library, ListKind } from './library.ts';
import { differingFields, type Versions } from './merge-records.ts';

/** Where the records lie that a field refers to. */
const referredKinds: Partial<Record<SyncConflictField, ListKind>> = {
  parentId: 'hostGroups',
  credentialId: 'credentials',
  proxyId: 'networkProxies',
  jumpHostIds: 'hosts',
  hostId: 'hosts',
};

/**
 * Each side's ids are looked up in its own library, since a group may exist or be named otherwise
 * on the other one.
 */
type Sides = Record<'local' | 'remote', Library>;

/** What the user sees of a conflict: no value of a secret field, only that it differs. */
export function describeConflict(
  kind: SyncKind,
  key: string,
  { base, local, remote }: Partial<Versions>,
  relatedCount: number,
  sides: Sides,
): SyncConflictItem {
  const record = local ?? remote;
  const isDeleted = !(local && remote);
  // A missing side counts as an empty record, so all that the remaining one holds differs and
  // enters the digest, even where only its secrets are listed.
  const differing = differingFields(local ?? {}, remote ?? {});
  // With a record that one side has deleted its secrets would go.
  const fields = isDeleted ? secretFields.filter((field) => record?.[field]) : differing;
  // Where one side has deleted the record, the other one's changes are what would be lost.
  const shown = record && base && isDeleted ? differingFields(base, record) : fields;
  return {
    key: key ? `${kind}/${key}` : kind,
    kind,
    name: String(record?.name || record?.label || record?.path || record?.address || key || kind),
    relatedCount,
    fields,
    digest: digestOf(differing.map((field) => [local?.[field], remote?.[field]])),
    localDetails: detailsOf(kind, local, shown, sides.local),
    remoteDetails: detailsOf(kind, remote, shown, sides.remote),
    localDeleted: !local && !!remote,
    remoteDeleted: !remote && !!local,
  };
}

type Settings = Record<string, unknown> | null | undefined;

/** `fields` are the paths of what differs. */
export function describeSettings(
  fields: string[],
  base: Settings,
  local: Settings,
  remote: Settings,
): SyncConflictItem {
  const shown = comparedSettings.filter((path) => fields.includes(path));
  const values = shown.map(
    (path) => [path, nameAt(local, path), nameAt(remote, path), valueAt(base, path)] as const,
  );
  // Starting from the local records is enough: a difference needs the same id on both sides, and
  // new or deleted records add none.
  const inRecords = values.flatMap(([, here, there]) =>
    recordsIn(here).flatMap((record) => differencesTo(there, record)),
  );
  // What differs in a record but has no place in its text is at least named: with another name,
  // sshPort and apiToken, only apiToken is added to the fields.
  const unshown = inRecords.filter((field) => !tellingFields.includes(field) && !plainFields.includes(field));
  return {
    key: 'settings',
    kind: 'settings',
    name: 'settings',
    relatedCount: 0,
    fields: [...fields, ...new Set(unshown)],
    digest: digestOf(fields.map((path) => [valueAt(local, path), valueAt(remote, path)])),
    localDetails: Object.fromEntries(
      values.map(([path, here, there, before]) => [path, settingText(here, there, before)]),
    ),
    remoteDetails: Object.fromEntries(
      values.map(([path, here, there, before]) => [path, settingText(there, here, before)]),
    ),
    localDeleted: false,
    remoteDeleted: false,
  };
}

function detailsOf(
  kind: SyncKind,
  record: SyncRecord | undefined,
  fields: string[],
  library: Library,
): SyncConflictDetails {
  if (!record) return {};
  const details: SyncConflictDetails = {};
  for (const name of namingFields) {
    const value = record[name];
    if (isShown(value) && value !== '') details[name] = value;
  }
  const type = record.type ?? record.authType;
  if (isShown(type) && type !== '') details.type = type;
  // A differing field outside comparedFields, such as a password, gets no entry here and is known
  // only from the item's fields.
  for (const name of comparedFields.filter((field) => fields.includes(field))) {
    const groups = kind === 'snippets' ? library.snippetGroups : library.hostGroups;
    const referred = name === 'groupId' ? groups : referredKinds[name] && library[referredKinds[name]];
    // An id that this side's library doesn't hold is shown as it is, and so is the value of a
    // field that refers to nothing.
    const text = (value: unknown) => referred?.get(String(value))?.name ?? value;
    const value = record[name];
    if (Array.isArray(value)) details[name] = value.map(text).join(' → ');
    else if (typeof value === 'object' && value) details[name] = linesOf(value);
    else details[name] = isShown(text(value)) ? (text(value) as string) : '';
  }
  return details;
}

const linesOf = (variables: object): string =>
  Object.entries(variables)
    .map(([name, value]) => `${name}=${value}`)
    .join('\n');

const valueAt = (settings: Settings, path: string): unknown =>
  path.split('.').reduce<unknown>((part, name) => (part as Settings)?.[name], settings);

/** A profile in use is known by its id. */
function nameAt(settings: Settings, path: string): unknown {
  const value = valueAt(settings, path);
  if (!path.endsWith('.activeProfileId')) return value;
  // The profiles lie beside the active id: for ai.builtin.activeProfileId they are read from
  // ai.builtin.profiles.
  const profiles = recordsIn(valueAt(settings, path.replace('activeProfileId', 'profiles')));
  return profiles.find(({ id }) => id === value)?.name ?? value;
}

const digestOf = (values: unknown): string =>
  createHash('sha256').update(JSON.stringify(values)).digest('hex').slice(0, 16);

const tellingFields = ['name', 'note', 'pattern', 'color', 'baseUrl', 'model', 'sshHost'];
/** They show only where both sides differ. */
const plainFields = ['apiType', 'contextWindow', 'maxOutputTokens', 'maxRetries', 'userAgent', 'sshPort'];

/** Of a list, those records that the other side has otherwise or has deleted. New ones stay, whatever is chosen. */
function settingText(value: unknown, other: unknown, before: unknown): string | number | boolean {
  if (!Array.isArray(value)) return isShown(value) ? value : '';
  // An id that neither the other side nor the base has marks a new record, which is left out of
  // the text.
  const known = new Set([...recordsIn(other), ...recordsIn(before)].map(({ id }) => id));
  return recordsIn(value)
    .filter(({ id }) => known.has(id))
    .filter((record) => !recordsIn(other).some((each) => isDeepStrictEqual(each, record)))
    .map((record) => {
      // A record that the other side has deleted has nothing to compare with, so only its telling
      // fields show: "one" instead of "one · 3".
      const differing = plainFields.filter((field) => differencesTo(other, record).includes(field));
      return [...tellingFields, ...differing].flatMap((field) => withoutLogin(record[field])).join(' · ');
    })
    .join('\n');
}

const recordsIn = (list: unknown): SyncRecord[] => (Array.isArray(list) ? list.filter(Boolean) : []);

/** Fields in which the other side has another value for the same record. */
function differencesTo(list: unknown, record: SyncRecord): string[] {
  // Without the check for undefined, two unrelated records that both lack an id would be taken for
  // the same one.
  const other = recordsIn(list).find(({ id }) => id !== undefined && id === record.id);
  return other ? differingFields(record, other) : [];
}

/**
 * Gives a list so that flatMap drops empty values. A login within a URL is cut out:
 * //user:pw@host/v1 becomes //host/v1.
 */
const withoutLogin = (value: unknown): string[] =>
  isShown(value) && value !== '' ? [String(value).replace(/\/\/[^/@]*@/, '//')] : [];

const isShown = (value: unknown): value is string | number | boolean =>
  ['string', 'number', 'boolean'].includes(typeof value);
