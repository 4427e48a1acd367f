/*
 * Reads and forgets the rows of `session_histories`, giving one entry for each host, and signals
 * after a removal so that whoever shows recent hosts can read them again.
 */
import { type PayloadRow, parsePayloads } from '#core/database/payload.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { recentConnectionsChanged } from './recent-connection-changes.ts';
import type { SessionHistory } from './record-recent-connection.ts';

/** The newest first. */
export async function listSessionHistories(): Promise<SessionHistory[]> {
  const database = await openVelmoraDatabase();
  // Other versions of the app have stored a host more than once.
  const sql = `SELECT payload, max(connectedAt) AS newest FROM session_histories
    GROUP BY hostId ORDER BY newest DESC`;
  // SQLite takes `payload` from the row that holds the maximum, so a host stored twice shows its
  // newest entry.
  return parsePayloads(await database.all<PayloadRow>(sql));
}

export async function deleteSessionHistory(id: string): Promise<void> {
  // The id only finds the host. All its rows go, or an older duplicate would take its place.
  const sql = `DELETE FROM session_histories
    WHERE hostId IN (SELECT hostId FROM session_histories WHERE id = ?)`;
  await (await openVelmoraDatabase()).run(sql, [id]);
  recentConnectionsChanged.emit();
}

export async function clearSessionHistories(): Promise<void> {
  await (await openVelmoraDatabase()).run('DELETE FROM session_histories');
  recentConnectionsChanged.emit();
}
