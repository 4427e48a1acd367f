import type { SyncPast } from '#contract/ssh/sync.ts';
import type { Lineage, RecordChange } from '#contract/ssh/sync-config.ts';
import type { SyncConflictDetails, SyncData, SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { keepSnapshot } from '#core/cloud-sync/kept-snapshots.ts';
import { AppError } from '#core/errors/app-error.ts';
import { builtInTerminalThemes } from '#session/terminal-preferences/built-in-terminal-themes.ts';
import { sha256 } from '#sync/remote/sha256.ts';
import { getSyncDeviceName } from '#sync/remote/sync-device.ts';
import { ProviderVersionConflictError } from '#sync/remote/sync-provider.ts';
import { mergeWithSyncSDK, type SyncResolutions } from '#sync/remote/sync-rules.ts';
import { fillInSettings } from '#sync/snapshot/fill-in-settings.ts';
import { parseSyncData } from '#sync/snapshot/sync-data-format.ts';
import { applyLibrary } from './apply-library.ts';
import { downloadAssetLogos, planLogoUploads, uploadAssetLogos } from './asset-logos.ts';
import { nothingToDecide, updateCloudSyncStatus } from './cloud-sync-status.ts';
import { completeWithDeleted, deletedFrom, emptyPast, recordsIn } from './deleted-records.ts';
import { decidedIn, holds, toldLineage, wholeDecision } from './lineage.ts';
import { exportLibrary } from './local-library.ts';
import { lastSynced, type OpenedSnapshot, openRemote } from './open-snapshot.ts';
import { changesIn } from './record-changes.ts';
import { findCommonPast, haveMet, type PastTexts, type Relation } from './relate.ts';
import { remoteBaseline } from './remote-cache.ts';
import { requireConfig, requireSameConfig } from './require-config.ts';
import { LocalDirtyConflictError, sidesOf } from './sync-conflict-errors.ts';
import type { TransferResult } from './upload-library.ts';
import { keepSent, parentsHere, sealSnapshot, uploadEnvelope } from './write-snapshot.ts';

/** Of two libraries that have never met each has chosen what differs from them. */
const defaults = JSON.stringify({ ...emptyPast, settings: {} });

/**
 * Joins what this device and others have made of the snapshots that both come from, uploads the result and applies it. What both
 * have changed goes to the status for the user to decide; the answers count only together with the token from there. He may
 * have decided all of it beforehand: see `Answers`.
 */
export async function mergeCloudSyncInternal(
  passphrase: string,
  relation: Relation,
  remote: SyncEnvelope,
  token?: string,
  answers: Answers = {},
): Promise<Required<TransferResult>> {
  const { config } = relation;
  const edited = 'errors:sync.localChangedDuringSync';
  const conflict = (isRace = false, key?: typeof edited) =>
    new LocalDirtyConflictError(...sidesOf(config, remote), key, isRace);
  const isGivenUp = answers === 'cloud only';
  const cloud = relation.cloud ?? (await openRemote(config, remote, passphrase));
  const pasts = await findCommonPast(relation, remote, passphrase);

  const { data: exported, revision } = await exportLibrary(config);
  // Who gives up this library decides again.
  if (isGivenUp && revision !== config.localRevision) throw conflict(false, edited);
  const logos = await planLogoUploads(exported.assetLogos ?? [], config.lastSyncAssetLogos ?? [], passphrase);
  const local = { ...exported, assetLogos: logos.assets };
  const parents = await parentsHere(config);
  const former = await lastSynced(config, passphrase);
  const sides = { relation, pasts, local, cloud, parents, former };
  const asked = await joinSides(sides, token === undefined ? answers : {});
  // An answer counts as long as it is about the same questions, whatever else has changed.
  const mergeToken = await sha256(JSON.stringify(asked.merge.conflicts ?? []));
  const isAnswered = token === mergeToken;
  const { here, there, merge } = isAnswered ? await joinSides(sides, answers) : asked;
  if (merge.conflicts?.length) {
    const [ours, theirs = []] = [
      await changesIn(local, parents, former, getSyncDeviceName()),
      relation.lineage.changes,
    ];
    const mergeConflicts = merge.conflicts.map((conflict) => {
      // Who has chosen a whole library has chosen this, too; but what has no time may have changed since.
      const isDated = [local, cloud.data].some((data) => recordsIn(data).has(conflict.key));
      const isAboutIt = ({ key }: RecordChange) => isDated && [conflict.key, wholeDecision.key].includes(key);
      return {
        ...conflict,
        localDetails: withThemeName(conflict.localDetails, local),
        remoteDetails: withThemeName(conflict.remoteDetails, cloud.data),
        localChange: ours.find(isAboutIt),
        remoteChange: theirs.find(isAboutIt),
      };
    });
    updateCloudSyncStatus({ mergeConflicts, mergeToken });
    throw conflict();
  }
  if (token !== undefined && !isAnswered) throw new AppError('sync:settings.merge.changed');
  if (!merge.data) throw new AppError('errors:sync.invalidData');
  const data = parseSyncData(JSON.stringify(merge.data));

  updateCloudSyncStatus({ phase: 'downloading' });
  const fetched = await downloadAssetLogos(config, data, passphrase);
  const kept = new Set(data.assetLogos.map(({ objectKey }) => objectKey));
  const pictures = logos.pictures.filter(({ logo }) => kept.has(logo.objectKey));
  await uploadAssetLogos(config, pictures, passphrase);
  const current = await requireConfig();
  requireSameConfig(config, current);
  if (current.localRevision !== revision) throw conflict(!isGivenUp, edited);

  const version = Math.max(remote.version, config.lastSyncVersion) + 1;
  // Once the merged library has arrived, this is what the local one has in common with it, until that is applied.
  const share = await sealSnapshot(local, version, passphrase, parents, former);
  await keepSent(share, { localRevision: revision, assetLogos: logos.assets });
  const taken = { ...relation.lineage, version: remote.version, deviceId: remote.deviceId };
  await keepSnapshot(taken, remote.data);
  const { envelope, lineage } = await sealSnapshot(
    data,
    version,
    passphrase,
    [relation.lineage, share.lineage],
    [here, there],
    typeof answers === 'object'
      ? merge.decided
      : givesUpShared(relation.lineage, parents)
        ? [wholeDecision]
        : [],
  );
  updateCloudSyncStatus({ phase: 'uploading' });
  await uploadEnvelope(config, envelope, remoteBaseline(config, remote)).catch((error) => {
    throw error instanceof ProviderVersionConflictError ? conflict(true) : error;
  });
  const applied = await applyLibrary(config, { envelope, data, logos: fetched, lineage }, (stored) => {
    // The cloud has the merged library. The next sync joins the newer changes with it.
    if (stored.localRevision !== revision) throw conflict(true, edited);
  });
  updateCloudSyncStatus(nothingToDecide);
  return { config: applied, remote: envelope, data };
}

/** Settings name their theme by its id. */
function withThemeName(details: SyncConflictDetails, { terminalThemes = [] }: SyncData): SyncConflictDetails {
  const { 'terminal.darkThemeId': chosen } = details;
  const theme = [...terminalThemes, ...builtInTerminalThemes].find(({ id }) => id === chosen);
  return theme ? { ...details, 'terminal.darkThemeId': String(theme.name) } : details;
}

/** To single conflicts, or for the whole: what the cloud has stands, with or without what only this device has. */
type Answers = SyncResolutions | 'cloud first' | 'cloud only';

/** Other devices may have what this one gives up for the cloud's library. */
export const givesUpShared = (lineage: Lineage, parents: Lineage[]): boolean =>
  parents.some(({ id }) => !holds(lineage, id));

interface Sides {
  relation: Relation;
  pasts: PastTexts;
  local: SyncData;
  cloud: OpenedSnapshot;
  /** What the local library was made from, and its last snapshot: see `sealSnapshot`. */
  parents: Lineage[];
  former: SyncData[];
}

/** What both libraries make together, or what the user has to decide. `here` and `there` are as they were compared. */
async function joinSides({ relation, pasts, local, cloud, parents, former }: Sides, answers: Answers) {
  if (answers === 'cloud only') {
    // Made from the local one, whatever differs has changed there. An early client says nothing about what it doesn't know.
    const isTold = (name: string) => toldLineage(cloud.data) || name in (cloud.data.settings ?? {});
    const settings = Object.entries(local.settings ?? {}).filter(([name]) => isTold(name));
    const past = { snapshots: [{ ...local, settings: Object.fromEntries(settings) }] };
    // Settings that nobody had chosen there are defaults again, also for others.
    const there = toldLineage(cloud.data) ? fillInSettings(local, local, cloud.data)[2] : cloud.data;
    return { here: local, there, merge: await mergeWithSyncSDK(past, local, there) };
  }
  const isFirst = pasts.snapshots.length === 0 && !(await haveMet(relation, local));
  const isDecided = answers === 'cloud first';
  const snapshots = isFirst ? [defaults] : [...pasts.snapshots];
  if (isDecided && snapshots.length === 0) snapshots.push(JSON.stringify(withoutTrace(local, cloud.data)));
  const texts = [...snapshots, ...(pasts.origin ? [pasts.origin] : [])];
  const [here, there, ...past] = fillInSettings(
    local,
    JSON.parse(cloud.text) as SyncData,
    ...texts.map((text) => JSON.parse(text) as SyncData),
  );
  const decided = isDecided
    ? { remote: pasts.snapshots.length > 0 ? [wholeDecision] : [] }
    : decidedApart(relation, cloud.data, parents);
  const common = {
    snapshots: await completeWithDeleted(
      past.slice(0, snapshots.length),
      {
        data: here,
        deleted: isDecided ? {} : await deletedFrom(here, parents, former),
        decided: decided?.local,
      },
      { data: there, deleted: relation.lineage.deleted, decided: decided?.remote },
    ),
    origin: past[snapshots.length],
    decided,
  };
  let merge = await mergeWithSyncSDK(common, here, there, isDecided ? {} : answers);
  if (isDecided && merge.conflicts) {
    const choices = Object.fromEntries(merge.conflicts.map(({ key }) => [key, 'remote' as const]));
    merge = await mergeWithSyncSDK(common, here, there, choices);
  }
  return { here, there, merge };
}

/** An early client passes no decisions on. */
const decidedApart = (
  { kind, lineage }: Relation,
  cloud: SyncData,
  parents: Lineage[],
): SyncPast['decided'] =>
  toldLineage(cloud)
    ? { local: kind === 'newer' ? [] : decidedIn(parents, [lineage]), remote: decidedIn([lineage], parents) }
    : {};

/**
 * Nothing tells whether others have deleted these. As the past of a merge they become what they are in the cloud, apart from
 * what belongs to hosts that only this device has.
 */
function withoutTrace({ hostGroups, sftpFavoritePaths, settings }: SyncData, cloud: SyncData): SyncData {
  const scopes = new Set<unknown>(cloud.hosts.map(({ id }) => `host:${id}`));
  const favorites = (sftpFavoritePaths ?? []).filter(({ scope }) => scopes.has(scope));
  return { ...emptyPast, hostGroups, sftpFavoritePaths: favorites, settings: settings ?? null };
}
