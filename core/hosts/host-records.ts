/*
 * Reads and writes hosts as JSON payloads in a table. A stored record holds only what was saved;
 * defaults are filled in when it is turned into a `Host`. Changes should start from the stored
 * form, so that fields of other clients survive and defaults aren't written into the record. Some
 * fields are also handed over as columns, which the queries here use to filter and sort.
 */
import type { DatabaseHandle } from '#contract/platform/database.ts';
import { type PayloadRow, parsePayload, parsePayloads } from '#core/database/payload.ts';
import { writeRecord } from '#core/database/write-record.ts';
import type { Host, HostOptions, Optional } from './host.ts';
import { readPrivateTexts, withPrivateTexts } from './private-settings.ts';

/** As stored: what other clients left out is missing, and what newer ones have added is there. */
export type StoredHost = Pick<Host, AlwaysStored> & Optional<Omit<Host, AlwaysStored>>;

export type AlwaysStored = 'id' | 'name' | 'address' | 'port' | 'createdAt' | 'updatedAt';

/**
 * `satisfies` demands an entry for each field that is neither stored in every record nor one of
 * the `HostOptions`, so a new required field can't be left without a default.
 */
export const hostDefaults = {
  protocol: 'ssh',
  authMode: 'manual',
  otpEnabled: false,
  backspaceMode: 'default',
  encoding: 'utf-8',
  sshKeepAlive: true,
  aiCommandPolicy: 'default',
  groupId: '',
  orderIndex: 0,
  connectTimeout: 15,
  connectMode: 'direct',
  sftpShowHiddenFilesMode: 'default',
  restrictedShell: false,
} as const satisfies Omit<Host, AlwaysStored | keyof HostOptions>;

/**
 * Typed as unknown so that `includes` accepts any stored value. A policy that isn't listed reads
 * as "default", while the record itself keeps it.
 */
const knownPolicies: unknown[] = ['default', 'always', 'balanced', 'auto_review', 'auto'];

export function parseHost(stored: StoredHost): Host {
  const host = { ...hostDefaults, ...stored } as Host;
  if (!knownPolicies.includes(host.aiCommandPolicy)) host.aiCommandPolicy = 'default';
  // Worked out from the stored record, because `host` already has the default mode. With jump
  // hosts but no stored mode the result is "jump"; asked of `host`, it would be "direct".
  host.connectMode = connectModeOf(stored);
  return host;
}

/** Clients that know no modes still mean the way that they have stored. */
export const connectModeOf = ({
  connectMode,
  jumpHostIds,
}: Partial<Pick<StoredHost, 'connectMode' | 'jumpHostIds'>>): Host['connectMode'] =>
  connectMode || (jumpHostIds?.length ? 'jump' : hostDefaults.connectMode);

export async function readStoredHost(handle: DatabaseHandle, id: string): Promise<StoredHost | null> {
  return parsePayload(await handle.first<PayloadRow>('SELECT payload FROM hosts WHERE id = ?', [id]));
}

/**
 * Adds the private texts, which are read separately by id; `listHostsInternal` returns hosts
 * without this step.
 */
export async function getHostInternal(handle: DatabaseHandle, id: string): Promise<Host | null> {
  const stored = await readStoredHost(handle, id);
  return stored && parseHost(withPrivateTexts(stored, await readPrivateTexts(handle, id)));
}

export async function listHostsInternal(handle: DatabaseHandle): Promise<Host[]> {
  const sql = 'SELECT payload FROM hosts ORDER BY groupId, orderIndex, createdAt';
  return parsePayloads<StoredHost>(await handle.all<PayloadRow>(sql)).map(parseHost);
}

export async function writeStoredHost(handle: DatabaseHandle, host: StoredHost): Promise<void> {
  const { name, address, port, groupId, orderIndex, createdAt, updatedAt } = host;
  // The columns get real values even where the payload lacks them. In SQL a NULL group would not
  // match `groupId = ''`, so such a host would be missed when the next position is looked up.
  const place = { groupId: groupId ?? '', orderIndex: orderIndex ?? 0 };
  await writeRecord(handle, 'hosts', host, { name, address, port, ...place, createdAt, updatedAt });
}

/** Puts the hosts of all these groups behind those of another one, in their order. */
export async function moveHostsOfGroups(
  handle: DatabaseHandle,
  groupIds: string[],
  destinationId: string,
): Promise<void> {
  // Sorted across all the groups together, not one group after the other: positions 0 and 5 of one
  // group and 2 of another end up as 0, 2, 5. The ids travel as one JSON array, so the query needs
  // a single parameter for any number of groups.
  const hosts = parsePayloads<StoredHost>(
    await handle.all<PayloadRow>(
      `SELECT payload FROM hosts WHERE groupId IN (SELECT value FROM json_each(?)) ORDER BY orderIndex, createdAt`,
      [JSON.stringify(groupIds)],
    ),
  );
  // Read before the first write, since moved hosts would otherwise count as part of the
  // destination. If it gives 3, two hosts get 3 and 4.
  const first = await nextOrderIndex(handle, destinationId);
  const updatedAt = Date.now();
  await Promise.all(
    hosts.map((host, index) =>
      writeStoredHost(handle, { ...host, groupId: destinationId, orderIndex: first + index, updatedAt }),
    ),
  );
}

/** The position behind the last host of a group. */
async function nextOrderIndex(handle: DatabaseHandle, groupId: string): Promise<number> {
  const sql = 'SELECT max(orderIndex) AS last FROM hosts WHERE groupId = ?';
  const row = await handle.first<{ last: number | null }>(sql, [groupId]);
  // `max` over no rows still returns a row, with null in it. An empty group therefore starts at -1
  // + 1 = 0, and one whose last host is at 4 goes on at 5.
  return (row?.last ?? -1) + 1;
}
