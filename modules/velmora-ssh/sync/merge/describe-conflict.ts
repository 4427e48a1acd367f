import type { SyncConflictDetails, SyncConflictItem, SyncKind, SyncRecord } from '#contract/ssh/sync-data.ts';
import { differingFields, type Versions } from './merge-records.ts';

const shown = ['name', 'customId', 'address', 'port', 'username', 'protocol', 'path', 'label'] as const;

/** What the user sees of a conflict: no value of a secret field, only that it differs. */
export function describeConflict(
  kind: SyncKind,
  key: string,
  { local, remote }: Partial<Versions>,
  relatedCount: number,
): SyncConflictItem {
  const record = local ?? remote;
  return {
    key: key ? `${kind}/${key}` : kind,
    kind,
    name: String(record?.name || record?.label || record?.path || record?.address || key || kind),
    relatedCount,
    fields: local && remote ? differingFields(local, remote) : [],
    localDetails: detailsOf(local),
    remoteDetails: detailsOf(remote),
    localDeleted: !local && !!remote,
    remoteDeleted: !remote && !!local,
  };
}

function detailsOf(record: SyncRecord | undefined): SyncConflictDetails {
  const details: SyncConflictDetails = {};
  const isShown = (value: unknown): value is string | number =>
    typeof value === 'number' || (typeof value === 'string' && value !== '');
  for (const name of shown) {
    const value = record?.[name];
    if (isShown(value)) details[name] = value;
  }
  const type = record?.type ?? record?.authType;
  if (isShown(type)) details.type = type;
  return details;
}
