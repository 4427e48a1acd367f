import type { CloudSyncConfig, Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { updateCloudSyncConfig } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { type KeptSnapshot, listKeptSnapshots, readKeptSnapshot } from '#core/cloud-sync/kept-snapshots.ts';
import { parseSyncData } from '#sync/snapshot/sync-data-format.ts';
import { holds, idOf, lineageHere, lineageIn, lineageOfOrphan, reachesBeyond } from './lineage.ts';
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

/** Of a cloud that isn't empty, after a first sync. */
export async function relate(
  requested: CloudSyncConfig,
  remote: SyncEnvelope,
  passphrase: string,
): Promise<Relation> {
  const remoteId = idOf(remote.envelopeSha256);
  const here = await lineageHere(requested);
  if (here?.id === remoteId) return { kind: 'same', config: requested, lineage: here };
  const cloud = await openRemote(requested, remote, passphrase);
  const lineage = lineageIn(remote, cloud.data) ?? lineageOfOrphan(remote);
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
  const { generation } = sent;
  const ancestors = await ancestorsHere(config);
  return saveSuccessfulSync(config, remote, { ...sent.upload, lineage: { id, generation, ancestors } });
}

/** Others have built on such an upload: from then on it is what both sides have in common. */
async function adoptArrived(config: CloudSyncConfig, lineage: Lineage): Promise<CloudSyncConfig> {
  const last = await lineageHere(config);
  const arrived = (await listKeptSnapshots()).find(
    ({ id, upload }) => upload && holds(lineage, id) && !(last && holds(last, id)),
  );
  const data = arrived && (await readKeptSnapshot(arrived.id));
  if (!arrived?.upload || !data) return config;
  const { id, generation, version, upload } = arrived;
  const ancestors = await ancestorsHere(config);
  const stored = await updateCloudSyncConfig((current) => {
    requireSameConfig(config, current);
    const next = {
      ...current,
      lastSyncData: data,
      lastSyncVersion: version,
      lastSyncLineage: { id, generation, ancestors },
      lastSyncAssetLogos: upload.assetLogos,
    };
    return current.localRevision === upload.localRevision ? asClean(next) : next;
  });
  return requireStored(stored);
}

/** Whatever this device has synced or sent is in its library. */
async function ancestorsHere(config: CloudSyncConfig): Promise<string[]> {
  const last = await lineageHere(config);
  const sent = (await listKeptSnapshots()).filter(({ upload }) => upload).map(({ id }) => id);
  return [...new Set([...sent, ...(last ? [last.id, ...last.ancestors] : [])])];
}

/** `SyncPast`, as decrypted texts. */
interface PastTexts {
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
  const base = { id: last.id, generation: last.generation, version: config.lastSyncVersion };
  const open = async ({ id }: KeptSnapshot) =>
    openKept(id, id === last.id ? config.lastSyncData : undefined, passphrase);
  const only = (text: string | null) => ({ snapshots: text === null ? [] : [text] });
  if (kind === 'newer') return only(await open(base));
  // Some are of merges that never came about.
  const former = (await listKeptSnapshots()).filter(({ id }) => id !== last.id && holds(last, id));
  const known = [base, ...former];
  if (cloud && !lineageIn(remote, cloud.data)) {
    return only(await findPastOfEarlyClient(known, cloud.data, open));
  }

  const common: { text: string; ancestors: string[] }[] = [];
  for (const snapshot of known.filter(({ id }) => holds(lineage, id))) {
    if (common.some(({ ancestors }) => ancestors.includes(snapshot.id))) continue;
    const text = await open(snapshot);
    if (text) common.push({ text, ancestors: parseSyncData(text).descent?.ancestors ?? [] });
  }
  const snapshots = common.map(({ text }) => text);
  if (snapshots.length === 0 && reachesBeyond(lineage, last)) return only(await open(base));
  if (snapshots.length < 2) return { snapshots };
  const origin = known.find(({ id }) => common.every(({ ancestors }) => ancestors.includes(id)));
  return { snapshots, origin: (origin && (await open(origin))) ?? undefined };
}

/**
 * An early client doesn't tell what it has worked on. But every change gives a record a new time: the newest snapshot with
 * a change that shows in the cloud's is one that the client has seen. What came after it may have been unknown there.
 */
async function findPastOfEarlyClient(
  known: KeptSnapshot[],
  cloud: SyncData,
  open: (snapshot: KeptSnapshot) => Promise<string | null>,
): Promise<string | null> {
  const now = changesIn(cloud);
  let past: { text: string; changes: Set<string> } | null = null;
  for (const snapshot of known) {
    const text = await open(snapshot);
    if (text === null) continue;
    const changes = changesIn(parseSyncData(text));
    if (past && [...past.changes].some((change) => now.has(change) && !changes.has(change))) break;
    past = { text, changes };
  }
  return past?.text ?? null;
}

const changesIn = ({ hosts, credentials, snippets, portForwards }: SyncData): Set<string> =>
  new Set(
    [hosts, credentials, snippets, portForwards].flat().map(({ id, updatedAt }) => `${id} ${updatedAt}`),
  );
