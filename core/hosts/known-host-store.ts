import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { HostKey } from '#contract/ssh/session.ts';
import type { PayloadRow } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { writeRecord } from '#core/database/write-record.ts';

/** A server key that the user has accepted, as the engine reported it. It stays on this device. */
export interface KnownHost extends HostKey {
  id: string;
  createdAt: number;
  updatedAt: number;
}

/** One id for an IPv6 address with and without its brackets. */
function knownHostId(host: string, port: number): string {
  const name = host.trim();
  return name.includes(':') && !name.startsWith('[') ? `[${name}]:${port}` : `${name}:${port}`;
}

export async function getKnownHost(host: string, port: number): Promise<KnownHost | null> {
  return readKnownHost(await openVelmoraDatabase(), knownHostId(host, port));
}

/** Replaces the key that was accepted before. */
export async function saveKnownHost(accepted: HostKey): Promise<KnownHost> {
  const database = await openVelmoraDatabase();
  const id = knownHostId(accepted.host, accepted.port);
  const stored = await readKnownHost(database, id);
  const now = Date.now();
  const known: KnownHost = { ...accepted, id, createdAt: stored?.createdAt ?? now, updatedAt: now };
  const { host, port, updatedAt } = known;
  await writeRecord(database, 'known_hosts', known, { host, port, updatedAt });
  return known;
}

/** A damaged record throws: it must not pass for a first connection. */
async function readKnownHost(handle: DatabaseHandle, id: string): Promise<KnownHost | null> {
  const row = await handle.first<PayloadRow>('SELECT payload FROM known_hosts WHERE id = ?', [id]);
  return row && JSON.parse(row.payload);
}
