import type { DatabaseHandle } from '#contract/platform/database.ts';
import type { ChangedHostKey, HostKey } from '#contract/ssh/session.ts';
import { type PayloadRow, parsePayloads } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { writeRecord } from '#core/database/write-record.ts';
import { wayTo } from './way-to-host.ts';

/** A server key that the user has accepted, as the engine reported it. It stays on this device. */
export interface KnownHost extends HostKey {
  /** The way to its server. */
  id: string;
  createdAt: number;
  updatedAt: number;
}

/** `way`: as `wayTo` gives it, when it is not the address alone. */
export async function getKnownHost(
  host: string,
  port: number,
  way = directly(host, port),
): Promise<KnownHost | null> {
  const database = await openVelmoraDatabase();
  const known = await readKnownHost(database, way);
  if (known) return known;
  // Earlier versions didn't write down the way: their keys hold for all that lead to this address.
  const earlier = await readKnownHost(database, directly(host, port));
  return earlier?.way === undefined ? earlier : null;
}

/** Replaces the key that was accepted before. */
export async function saveKnownHost(accepted: HostKey): Promise<KnownHost> {
  const { host, port, algorithm, publicKey, fingerprintSHA256, fingerprintMD5 } = accepted;
  const way = accepted.way ?? directly(host, port);
  const key = { host, port, way, algorithm, publicKey, fingerprintSHA256, fingerprintMD5 };
  const database = await openVelmoraDatabase();
  const stored = await readKnownHost(database, way);
  const now = Date.now();
  const known: KnownHost = { ...key, id: way, createdAt: stored?.createdAt ?? now, updatedAt: now };
  await writeRecord(database, 'known_hosts', known, { host, port, updatedAt: now });
  return known;
}

/**
 * What to ask the user about a server that shows its key on a new way. Null: he has accepted this key for the same address,
 * and from then on it is known on this way, too. Where he has accepted only others, the latest of them comes along: another
 * network may use the address, but somebody may also sit on the new way.
 */
export async function recogniseServer<Shown extends HostKey>(
  shown: Shown,
): Promise<(Shown & ChangedHostKey) | null> {
  const database = await openVelmoraDatabase();
  const rows = await database.all<PayloadRow>(
    'SELECT payload FROM known_hosts WHERE host = ? AND port = ? ORDER BY updatedAt DESC',
    [shown.host, shown.port],
  );
  const accepted = parsePayloads<KnownHost>(rows);
  if (accepted.some(({ publicKey }) => publicKey === shown.publicKey)) {
    await saveKnownHost(shown);
    return null;
  }
  const [last] = accepted;
  if (!last) return shown;
  return { ...shown, previousFingerprintSHA256: last.fingerprintSHA256, previousAlgorithm: last.algorithm };
}

const directly = (address: string, port: number) => wayTo({ address, port, connectMode: 'direct' });

/** A damaged record throws: it must not pass for a first connection. */
async function readKnownHost(handle: DatabaseHandle, id: string): Promise<KnownHost | null> {
  const row = await handle.first<PayloadRow>('SELECT payload FROM known_hosts WHERE id = ?', [id]);
  return row && JSON.parse(row.payload);
}
