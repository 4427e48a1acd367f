import type { DatabaseHandle } from '#contract/platform/database.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import type { Host } from '#core/hosts/host.ts';
import { readSharedSettings } from '#core/local-data/shared-settings.ts';
import { recentConnectionsChanged } from './recent-connection-changes.ts';
import { normalizeTerminalPreferences } from './terminal-preferences/terminal-preferences.ts';

/** A saved host to which the user has opened a terminal. It stays on this device. */
export interface SessionHistory {
  /** One for each host. */
  id: `recent:${string}`;
  target: `host:${string}`;
  /** "ssh:" and the address, for Telnet hosts too. */
  kind: `ssh:${string}`;
  title: string;
  hostId: string;
}

/** Puts the host in front, and forgets the oldest ones beyond the user's limit. */
export async function recordRecentConnection({
  id: hostId,
  name,
  address,
}: Pick<Host, 'id' | 'name' | 'address'>): Promise<SessionHistory> {
  const entry: SessionHistory = {
    id: `recent:${hostId}`,
    target: `host:${hostId}`,
    kind: `ssh:${address}`,
    title: name,
    hostId,
  };
  const database = await openVelmoraDatabase();
  await database.transaction(async (handle) => {
    await handle.run('DELETE FROM session_histories WHERE hostId = ?', [hostId]);
    // `connectedAt` only gives the order: a clock that is set back would mix it up.
    await handle.run(
      `INSERT INTO session_histories (id, hostId, connectedAt, payload)
       SELECT ?, ?, coalesce(max(connectedAt), 0) + 1, ? FROM session_histories`,
      [entry.id, hostId, JSON.stringify(entry)],
    );
    await handle.run(
      `DELETE FROM session_histories WHERE id NOT IN
       (SELECT id FROM session_histories ORDER BY connectedAt DESC LIMIT ?)`,
      [await readLimit(handle)],
    );
  });
  recentConnectionsChanged.emit();
  return entry;
}

const readLimit = async (handle: DatabaseHandle): Promise<number> =>
  normalizeTerminalPreferences((await readSharedSettings(handle)).terminal).maxSessionHistories;
