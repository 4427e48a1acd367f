import { isDeepStrictEqual } from 'node:util';
import type { SyncRecord } from '#contract/ssh/sync-data.ts';

/** A record as it was, and as each side has it now; undefined where it isn't there. */
export interface Versions {
  base: SyncRecord | undefined;
  local: SyncRecord | undefined;
  remote: SyncRecord | undefined;
}

/** Nobody is asked about these: a new place in a list, a time, what a connection has found out. */
const quietFields = [
  'createdAt',
  'updatedAt',
  'orderIndex',
  'order',
  'position',
  'detectedOS',
  'detectedAt',
  'objectKey',
  // Only of folders that two devices have marked: everything else is told apart by it.
  'id',
];

/** Moving something is another act than editing it, and so is a logo, which can come with the detected system. */
const placeFields = ['groupId', 'parentId'];
const apartFields = [...placeFields, 'logo'];

/** The record that both sides' changes lead to, or the versions between which the user has to choose. */
export function mergeRecord({
  base,
  local,
  remote,
}: Versions): { merged: SyncRecord | undefined } | { conflict: Versions } {
  if (!local || !remote) {
    const left = local ?? remote;
    if (!base) return { merged: left };
    return !left || isSameRecord(base, left, ['logo'])
      ? { merged: undefined }
      : { conflict: { base, local, remote } };
  }
  const settled = { base, local: { ...local }, remote: { ...remote } };
  for (const field of quietFields) settle(settled, field, true);
  for (const field of apartFields) settle(settled, field, false);
  const differing = differingFields(settled.local, settled.remote);
  if (differing.length === 0) return { merged: settled.local };
  if (!base || differing.some((field) => apartFields.includes(field))) return { conflict: settled };
  if (isSameRecord(base, local, apartFields)) return { merged: settled.remote };
  if (isSameRecord(base, remote, apartFields)) return { merged: settled.local };
  return { conflict: settled };
}

/** Apart from what nobody is asked about. */
export const differingFields = (first: SyncRecord, second: SyncRecord, ignored: string[] = []): string[] =>
  Object.keys({ ...first, ...second }).filter(
    (field) =>
      !quietFields.includes(field) &&
      !ignored.includes(field) &&
      !isDeepStrictEqual(first[field], second[field]),
  );

const isSameRecord = (first: SyncRecord, second: SyncRecord, ignored?: string[]): boolean =>
  differingFields(first, second, ignored).length === 0;

/** Gives both versions the value of the side that has changed it; where both have, the cloud's. */
function settle({ base, local, remote }: Required<Versions>, field: string, always: boolean): void {
  if (!local || !remote || isDeepStrictEqual(local[field], remote[field])) return;
  const isLocalNew = !isDeepStrictEqual(local[field], base?.[field]);
  const isRemoteNew = !isDeepStrictEqual(remote[field], base?.[field]);
  if (isLocalNew && isRemoteNew && !always) return;
  const [from, to] = isRemoteNew ? [remote, local] : [local, remote];
  if (field in from) to[field] = from[field];
  else delete to[field];
}
