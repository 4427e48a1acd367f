import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { leadsToHost } from '#session/leads-to-host.ts';
import { isOpen, type ManagedSSHSession } from '#session/managed-session.ts';
import type { SessionHistory } from '#session/record-recent-connection.ts';
import { terminalName } from '#terminal/terminal-name.ts';

/** A row of the Sessions tab. */
export type SessionItem = ActiveSessionItem | RecentConnectionItem;

export interface ActiveSessionItem {
  kind: 'active';
  key: string;
  session: ManagedSSHSession;
  name: string;
  /** Null for an asset of a bastion, and when the host is elsewhere by now. */
  savedHost: HostSummary | null;
}

export interface RecentConnectionItem {
  kind: 'recent';
  key: string;
  history: SessionHistory;
  /** Null: it has been deleted since. */
  savedHost: HostSummary | null;
}

export function activeSessionItems(
  sessions: readonly ManagedSSHSession[],
  hosts: ReadonlyMap<string, HostSummary>,
  query: string,
): ActiveSessionItem[] {
  return sessions
    .filter((session) => session.purpose === 'terminal' && isOpen(session))
    .filter(({ host, error }) => matches(query, host?.name, host?.address, error))
    .map((session) => {
      const host = hosts.get(session.hostId);
      return {
        kind: 'active',
        key: `active:${session.id}`,
        session,
        name: terminalName(session),
        savedHost: host && leadsToHost(session, host) ? host : null,
      };
    });
}

export function recentConnectionItems(
  histories: readonly SessionHistory[],
  hosts: ReadonlyMap<string, HostSummary>,
  query: string,
): RecentConnectionItem[] {
  return histories
    .filter(({ title, kind }) => matches(query, title, kind))
    .map((history) => ({
      kind: 'recent',
      key: `history:${history.id}`,
      history,
      savedHost: hosts.get(history.hostId) ?? null,
    }));
}

function matches(query: string, ...texts: (string | null | undefined)[]): boolean {
  const wanted = query.trim().toLowerCase();
  return !wanted || texts.some((text) => text?.toLowerCase().includes(wanted));
}
