import type { SyncMerge, SyncPast } from '#contract/ssh/sync.ts';
import type { SyncConflictItem, SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { describeConflict, describeSettings } from './describe-conflict.ts';
import { findCircle } from './group-tree.ts';
import { joinPast, joinPastSettings } from './join-past.ts';
import { type Library, type ListKind, listKinds, readLibrary, writeLibrary } from './library.ts';
import { type Decided, mergeRecord, type Versions } from './merge-records.ts';
import { mergeSettings } from './merge-settings.ts';
import { findHostsUsedAnew, ownerOf, restoreWhatIsUsed } from './references.ts';

export type Choices = Record<string, 'local' | 'remote'>;

/** Joins what two sides have made of the same past (three-way merge). What both have changed is the user's to decide. */
export function mergeSnapshots(
  past: SyncPast,
  localData: SyncData,
  remoteData: SyncData,
  choices: Choices,
): SyncMerge {
  const local = readLibrary(localData, null);
  const base = joinPast(past, local);
  const remote = readLibrary(remoteData, base);
  const merged = Object.fromEntries(listKinds.map((kind) => [kind, new Map()])) as Library;
  const conflicts: SyncConflictItem[] = [];
  const choose = (item: SyncConflictItem) => {
    conflicts.push(item);
    return Object.hasOwn(choices, item.key) ? choices[item.key] : undefined;
  };
  const decidedOn =
    (about: string): Decided =>
    (side, fields = []) =>
      (past.decided?.[side] ?? []).some(
        (decision) =>
          decision.key === '*' ||
          (decision.key === about &&
            (fields.length === 0 ||
              decision.fields.length === 0 ||
              fields.some((field) => decision.fields.includes(field)))),
      );
  const usedAnew = {
    local: findHostsUsedAnew(local, [remote, base]),
    remote: findHostsUsedAnew(remote, [local, base]),
  };
  /** Hosts that one side has deleted, with the side that the user has chosen. */
  const decidedHosts = new Map<string, 'local' | 'remote'>();

  for (const kind of listKinds) {
    for (const key of new Set([...local[kind].keys(), ...remote[kind].keys(), ...base[kind].keys()])) {
      const versions = {
        base: base[kind].get(key),
        local: local[kind].get(key),
        remote: remote[kind].get(key),
      };
      const owner = ownerOf(versions.local ?? versions.remote);
      const decided = decidedHosts.get(owner);
      // A port forward that the deleting side has left behind can have been edited since.
      const isFollower =
        decided && (kind === 'sftpFavoritePaths' || !(versions[decided] || merged.hosts.has(owner)));
      const record = isFollower ? versions[decided] : settle(kind, key, versions);
      if (record) merged[kind].set(key, record);
    }
  }

  function settle(kind: ListKind, key: string, versions: Versions): SyncRecord | undefined {
    const isDeletedHost = kind === 'hosts' && !(versions.local && versions.remote);
    const owner = versions.local ? 'local' : 'remote';
    const users = isDeletedHost ? usedAnew[owner].get(key) : undefined;
    const result = mergeRecord(versions, users ? () => true : decidedOn(`${kind}/${key}`));
    if ('merged' in result) return result.merged;
    const followers = isDeletedHost ? countFollowers(key) : 0;
    const item = describeConflict(kind, key, result.conflict, followers, { local, remote });
    if (users) item[`${owner}Details`].usedBy = users.join(', ');
    const choice = choose(item);
    if (isDeletedHost) decidedHosts.set(key, choice ?? 'remote');
    return result.conflict[choice ?? 'remote'];
  }

  /** What the other side has lost with the host. */
  function countFollowers(hostId: string): number {
    const [keeper, deleter] = local.hosts.has(hostId) ? [local, remote] : [remote, local];
    return (['sftpFavoritePaths', 'portForwards'] as const).flatMap((kind) =>
      [...keeper[kind]].filter(([key, record]) => ownerOf(record) === hostId && !deleter[kind].has(key)),
    ).length;
  }

  untangleGroups(merged, local, remote, choose);
  untangleCustomIds(merged, local, remote, choose);
  const before = [joinPastSettings(past), localData.settings, remoteData.settings] as const;
  let { settings, fields } = mergeSettings(...before, undefined, decidedOn('settings'));
  if (fields.length > 0) {
    const item = describeSettings(fields, ...before);
    settings = mergeSettings(...before, choose(item), decidedOn('settings')).settings;
  }

  const isOpen = conflicts.some(({ key }) => !Object.hasOwn(choices, key));
  if (isOpen) return { conflicts };
  restoreWhatIsUsed(merged, [local, remote], settings);
  return {
    data: { ...remoteData, ...localData, ...writeLibrary(merged), settings },
    decided: conflicts.map(({ key, fields, localDeleted, remoteDeleted }) => ({
      key,
      fields: localDeleted || remoteDeleted ? [] : fields,
    })),
  };
}

type Choose = (item: SyncConflictItem) => 'local' | 'remote' | undefined;

/** Each side has put one group below the other. */
function untangleGroups(merged: Library, local: Library, remote: Library, choose: Choose): void {
  let side: Library | null = null;
  for (
    let circle = findCircle(merged.hostGroups);
    circle.length > 0;
    circle = findCircle(merged.hostGroups)
  ) {
    const [first = ''] = circle;
    const versions = { local: local.hostGroups.get(first), remote: remote.hostGroups.get(first) };
    // One answer for all: with the places of a single side no circle can be left.
    side ??=
      choose(
        describeConflict('hostGroups', `${first}/place`, versions, circle.length - 1, { local, remote }),
      ) === 'local'
        ? local
        : remote;
    for (const id of circle) {
      const group = merged.hostGroups.get(id) as SyncRecord;
      merged.hostGroups.set(id, { ...group, parentId: side.hostGroups.get(id)?.parentId ?? '' });
    }
  }
}

/** Each side has given the same short name to another host. */
function untangleCustomIds(merged: Library, local: Library, remote: Library, choose: Choose): void {
  const named = Map.groupBy(merged.hosts.entries(), ([, { customId }]) =>
    String(customId ?? '').toLowerCase(),
  );
  named.delete('');
  for (const [customId, hosts] of named) {
    if (hosts.length < 2) continue;
    const ownerIn = (side: Library) =>
      hosts.find(([id]) => String(side.hosts.get(id)?.customId ?? '').toLowerCase() === customId)?.[0] ?? '';
    const owners = { local: ownerIn(local), remote: ownerIn(remote) };
    const versions = { local: merged.hosts.get(owners.local), remote: merged.hosts.get(owners.remote) };
    const item = describeConflict('hosts', `customId/${customId}`, versions, 0, { local, remote });
    const owner = owners[choose({ ...item, fields: ['customId'] }) ?? 'remote'] || hosts[0]?.[0];
    for (const [id, { customId: _, ...host }] of hosts) {
      if (id !== owner) merged.hosts.set(id, host as SyncRecord);
    }
  }
}
