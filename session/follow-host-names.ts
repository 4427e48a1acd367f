import { reportError } from '#core/errors/report-error.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import {
  subscribeCloudSyncDataApplied,
  subscribeLocalDataChanges,
} from '#core/local-data/local-change-events.ts';
import { findSessionServer } from './find-session-server.ts';
import { wholeWay } from './leads-to-host.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

/** A session has its host's new name, as long as that leads to the server that it was opened for. */
export function followHostNames(sessions: SessionStore): void {
  async function follow(session: ManagedSSHSession): Promise<void> {
    if (!session.host || session.zorvaneTarget) return;
    const saved = await getHost(session.hostId);
    if (!saved || saved.name === session.host.name) return;
    // What is missing for another connection doesn't tell where it would lead.
    const server = await findSessionServer(session).catch(() => null);
    const now = sessions.get(session.id);
    if (server && now?.host && wholeWay(server.config) === now.way)
      sessions.update(now.id, { host: { ...now.host, name: server.host.name } });
  }
  for (const subscribe of [subscribeLocalDataChanges, subscribeCloudSyncDataApplied])
    subscribe(() => void Promise.all(sessions.list().map(follow)).catch(reportError));
}
