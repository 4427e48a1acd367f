/*
 * Collects the localized lines that warn what else is lost or affected when a record is deleted.
 * The kind of the record decides which checks run; two of them count rows in the database by
 * looking into their JSON payloads. The closing line on how far the deletion reaches is added for
 * every kind, so the result is never empty.
 */
import { isCloudSyncConfigured } from '#core/cloud-sync/cloud-sync-config-store.ts';
import { getCredential } from '#core/credentials/credential-store.host.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { listSFTPFavoritePaths } from '#core/hosts/sftp-favorites.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { buildZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';

/** A record of the synced library that its user is about to delete. */
export interface DeletedRecord {
  kind: 'host' | 'credential' | 'instance' | 'other';
  id: string;
}

/** What goes along with it, a line each: the question has to name it. */
export async function whatGoesWith({ kind, id }: DeletedRecord): Promise<string[]> {
  const lines: string[] = [];
  if (kind === 'host') {
    const count = await countHostsOver(id);
    if (count > 0) lines.push(i18n.t('common:deletion.hosts', { count }));
  }
  if (kind === 'host' || kind === 'instance') {
    // An instance is looked up by the beginning its targets share, a host by its whole id.
    const count = await countForwardsOver(kind === 'host' ? id : buildZorvanePortForwardTarget(id, ''));
    if (count > 0) lines.push(i18n.t('common:deletion.forwards', { count }));
  }
  // A credential that is already gone reads as no private key and adds no line.
  if (kind === 'credential' && (await getCredential(id))?.authType === 'privateKey')
    lines.push(i18n.t('common:deletion.privateKey'));
  if (kind === 'instance') lines.push(i18n.t('common:deletion.access'));
  if (kind === 'host' && (await listSFTPFavoritePaths(`host:${id}`)).length > 0)
    lines.push(i18n.t('common:deletion.folders'));
  const isSynced = await isCloudSyncConfigured();
  lines.push(i18n.t(isSynced ? 'common:deletion.everywhere' : 'common:deletion.forGood'));
  return lines;
}

/**
 * Payloads that aren't valid JSON yield NULL and aren't counted; CASE keeps `json_each` from
 * failing on them. EXISTS counts a host once, even if it lists the jump host twice.
 */
const countHostsOver = (id: string): Promise<number> =>
  count(
    `hosts WHERE CASE WHEN json_valid(payload)
       THEN EXISTS (SELECT 1 FROM json_each(payload, '$.jumpHostIds') WHERE value = ?) END`,
    id,
  );

/** `target`: of a saved host, or what the targets of all an instance's assets begin with. */
const countForwardsOver = (target: string): Promise<number> =>
  count(
    `port_forwards WHERE CASE WHEN json_valid(payload)
       THEN payload ->> '$.hostId' = ?1 OR (?1 LIKE '%/' AND instr(payload ->> '$.hostId', ?1) = 1) END`,
    target,
  );

/**
 * `from` becomes part of the SQL text, so it must be a constant of this file. The id goes in as a
 * bound parameter.
 */
async function count(from: string, parameter: string): Promise<number> {
  const row = await (await openVelmoraDatabase()).first<{ count: number }>(
    `SELECT count(*) AS count FROM ${from}`,
    [parameter],
  );
  return row?.count ?? 0;
}
