import type { CloudSyncConfig, Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { updateCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import type { KeptSnapshot } from '#core/cloud-sync/kept-snapshot-records.ts';
import { listKeptSnapshots, readKeptSnapshot } from '#core/cloud-sync/kept-snapshots.ts';
import { getSyncDeviceID } from '#sync/remote/sync-device.ts';
import { fillInSettings } from '#sync/snapshot/fill-in-settings.ts';
import { parseSyncData } from '#sync/snapshot/sync-data-format.ts';
import { haveCommonRecords, recordsIn } from './deleted-records.ts';
import { completePast, findSeenByEarlyClient } from './early-client.ts';
import {
  holds,
  idOf,
  lineageHere,
  lineageIn,
  lineageOfSent,
  nearestFirst,
  reachesBeyond,
  toldLineage,
} from './lineage.ts';
import { type OpenedSnapshot, openKept, openRemote } from './open-snapshot.ts';
import { requireSameConfig, requireStored } from './require-config.ts';
import { asClean, saveSuccessfulSync } from './write-snapshot.ts';

/** How the cloud's snapshot and the one that this device synced last belong together. */
export interface Relation {
  /** "newer": made from it. "older": this device has all that is in there. "apart": both hold something new. */
  kind: 'same' | 'newer' | 'older' | 'apart';
  /** With an upload taken into account that had arrived without an answer. */
  config: CloudSyncConfig;
  /** Missing where the cloud holds the same. */
  cloud?: OpenedSnapshot;
  /** Of the cloud's snapshot. */
  lineage: Lineage;
}

/** Compares the cloud's snapshot with the one that this device synced last. */
export async function relate(
  requested: CloudSyncConfig,
  remote: SyncEnvelope,
  passphrase: string,
): Promise<Relation> {
  const remoteId = idOf(remote.envelopeSha256);
  const here = await lineageHere(requested);
  if (here?.id === remoteId) return { kind: 'same', config: requested, lineage: here };
  const cloud = await openRemote(requested, remote, passphrase);
  const lineage = lineageIn(remote, cloud.data);
  const config = await adoptArrived(requested, lineage);
  const last = await lineageHere(config);
  const kind = !last
    ? 'apart'
    : holds(lineage, last.id)
      ? 'newer'
      : holds(last, remoteId)
        ? 'older'
        : 'apart';
  return { kind, config, cloud, lineage };
}

/**
 * Whether the user has to choose between the two, as in the first set-up: they have never met, or the place holds something
 * from before this device joined it or left it, which he may want back.
 */
export async function isForeign(relation: Relation, library: SyncData): Promise<boolean> {
  const { kind, config, cloud, lineage } = relation;
  if (cloud && holdsAllOf(library, cloud.data)) return false;
  const { joinedAfter = '' } = config;
  const last = await lineageHere(config);
  const past = last ? [last.id, ...last.ancestors] : [];
  const before = past.indexOf(joinedAfter);
  const isNewPlace = config.lastSyncVersion === 0;
  if (kind === 'older') return isNewPlace || (before >= 0 && !lineage.ancestors.includes(joinedAfter));
  if (!isNewPlace || !joinedAfter) return !(await haveMet(relation, library));
  const shared = past.findIndex((id) => holds(lineage, id));
  return shared < 0 || (before >= 0 && shared >= before);
}

/** Every change gives a record a new time. */
function holdsAllOf(library: SyncData, cloud: SyncData): boolean {
  const here = recordsIn(library);
  const [others, cloudOthers] = fillInSettings(library, cloud).map(
    ({ hostGroups, sftpFavoritePaths, settings }) =>
      JSON.stringify([hostGroups, sftpFavoritePaths, cloud.settings && { ...settings, updatedAt: 0 }]),
  );
  return (
    others === cloudOthers &&
    [...recordsIn(cloud)].every(([key, { updatedAt }]) => here.get(key)?.updatedAt === updatedAt)
  );
}

/** The two libraries come from the same one, at whatever place it was. Ids of records are random. */
export async function haveMet({ config, cloud, lineage }: Relation, library: SyncData): Promise<boolean> {
  const last = await lineageHere(config);
  const isKnown = last !== null && [lineage.id, ...lineage.ancestors].some((id) => holds(last, id));
  if (isKnown || !cloud) return isKnown;
  return haveCommonRecords(
    { data: library, deleted: last?.deleted },
    { data: cloud.data, deleted: lineage.deleted },
  );
}

/** The cloud holds an upload of this device whose answer was lost: records what the answer would have recorded. */
export async function recoverUpload(
  config: CloudSyncConfig,
  remote: SyncEnvelope | null,
): Promise<CloudSyncConfig> {
  if (!remote) return config;
  const id = idOf(remote.envelopeSha256);
  if ((await lineageHere(config))?.id === id) return config;
  const sent = (await listKeptSnapshots()).find((snapshot) => snapshot.id === id);
  if (!sent?.upload) return config;
  const lineage = await lineageOfArrived(config, sent);
  return saveSuccessfulSync(config, remote, { ...sent.upload, lineage });
}

/** Others have built on such an upload: from then on it is what both sides have in common. */
async function adoptArrived(config: CloudSyncConfig, lineage: Lineage): Promise<CloudSyncConfig> {
  const last = await lineageHere(config);
  const arrived = (await listKeptSnapshots()).find(
    ({ id, upload }) => upload && holds(lineage, id) && !(last && holds(last, id)),
  );
  const data = arrived && (await readKeptSnapshot(arrived.id));
  if (!arrived?.upload || !data) return config;
  const { version, upload } = arrived;
  const lastSyncLineage = await lineageOfArrived(config, arrived);
  const stored = await updateCloudSyncConfig((current) => {
    requireSameConfig(config, current);
    const next = {
      ...current,
      lastSyncData: data,
      lastSyncVersion: version,
      lastSyncLineage,
      lastSyncAssetLogos: upload.assetLogos,
    };
    return current.localRevision === upload.localRevision ? asClean(next) : next;
  });
  return requireStored(stored);
}

/** Whatever this device has synced or sent is in its library, and what it has replaced is settled. */
async function lineageOfArrived(config: CloudSyncConfig, sent: KeptSnapshot): Promise<Lineage> {
  const last = await lineageHere(config);
  const uploads = (await listKeptSnapshots()).filter(({ upload }) => upload).map(({ id }) => id);
  const here = [...uploads, ...(last ? [last.id, ...last.ancestors] : [])];
  return lineageOfSent(sent, [...new Set(nearestFirst([sent.upload?.replaced ?? [], here]))]);
}

/** `SyncPast`, as decrypted texts. */
export interface PastTexts {
  snapshots: string[];
  origin?: string | undefined;
}

/** The snapshots from which the local library and the cloud's have gone different ways. */
export async function findCommonPast(
  { kind, config, cloud, lineage }: Relation,
  remote: SyncEnvelope,
  passphrase: string,
): Promise<PastTexts> {
  const last = await lineageHere(config);
  if (!last || !config.lastSyncData) return { snapshots: [] };
  const { lastSyncVersion: version, lastSyncDeviceId: deviceId } = config;
  const base: KeptSnapshot = { id: last.id, generation: last.generation, version, deviceId };
  const open = async ({ id }: KeptSnapshot) =>
    openKept(id, id === last.id ? config.lastSyncData : undefined, passphrase);
  const only = (text: string | null) => ({ snapshots: text === null ? [] : [text] });
  // Some are of merges that never came about.
  const former = (await listKeptSnapshots()).filter(({ id }) => id !== last.id && holds(last, id));
  const known = [base, ...former];
  if (kind === 'newer') return findNewestShared(known, lineage, open);
  if (!cloud || toldLineage(cloud.data)) {
    const past = await findNewestShared(known, lineage, open);
    if (past.snapshots.length > 0 || !reachesBeyond(lineage, last)) return past;
    const shared = await findSurelyShared(config, known);
    return only(shared ? await open(shared) : null);
  }

  // From before snapshots told what they were made from, devices took turns by number.
  const isLater = config.provider !== 'local_folder' && remote.version > version;
  const lastText = isLater ? await open(base) : null;
  if (lastText && !parseSyncData(lastText).descent) return only(lastText);

  const texts = new Map<string, string>();
  for (const snapshot of known) {
    const text = await open(snapshot);
    if (text !== null) texts.set(snapshot.id, text);
  }
  const pasts = [...texts].map(([id, text]) => ({ id, data: parseSyncData(text) }));
  const ancestors = findSeenByEarlyClient(cloud.data, pasts);
  const past = await findNewestShared(
    known,
    { ...lineage, ancestors },
    async ({ id }) => texts.get(id) ?? null,
  );
  const complete = (text: string | null) =>
    JSON.stringify(completePast(text === null ? null : parseSyncData(text), cloud.data, pasts));
  return {
    snapshots: past.snapshots.length > 0 ? past.snapshots.map(complete) : [complete(null)],
    origin: past.origin,
  };
}

/**
 * After so long that the cloud no longer names it. In a common place others have gone on from whatever this device has
 * synced. But a folder on its disk may never have been copied: there, only what others have written is known to them. At
 * another place nobody may know of anything that was synced here.
 */
async function findSurelyShared(
  { provider, lastSyncVersion }: CloudSyncConfig,
  known: KeptSnapshot[],
): Promise<KeptSnapshot | undefined> {
  if (lastSyncVersion === 0) return undefined;
  if (provider !== 'local_folder') return known[0];
  const own = await getSyncDeviceID();
  return known.find(({ deviceId }) => deviceId && deviceId !== own);
}

/** Two, with what these in turn come from, where two devices have each merged the other's snapshot. */
async function findNewestShared(
  known: KeptSnapshot[],
  lineage: Lineage,
  open: (snapshot: KeptSnapshot) => Promise<string | null>,
): Promise<PastTexts> {
  const common: { text: string; ancestors: string[] }[] = [];
  const shared = known.filter(({ id }) => holds(lineage, id));
  for (const snapshot of shared.toSorted((one, two) => two.generation - one.generation)) {
    if (common.some(({ ancestors }) => ancestors.includes(snapshot.id))) continue;
    const text = await open(snapshot);
    if (text) common.push({ text, ancestors: toldLineage(parseSyncData(text))?.ancestors ?? [] });
  }
  const snapshots = common.map(({ text }) => text);
  if (snapshots.length < 2) return { snapshots };
  const origin = known.find(({ id }) => common.every(({ ancestors }) => ancestors.includes(id)));
  return { snapshots, origin: (origin && (await open(origin))) ?? undefined };
}
