import type { Host } from '../core/hosts/host.ts';
import { flattenHostGroupsToArray, type HostGroup } from '../core/hosts/host-group-tree.ts';
import type { ManagedSSHSession } from '../session/managed-session.ts';

export interface HostListSection {
  id: string;
  title: string;
  hosts: Host[];
}

interface SectionLabels {
  ungrouped: string;
  /** For a group that is not in the tree: sync may bring a host before its group. */
  unnamedGroup: string;
}

/** The same in every language. */
export const protocolLabel = (protocol: Host['protocol']): string =>
  ({ ssh: 'SSH', telnet: 'Telnet', serial: 'Serial' })[protocol];

/** The line under a host's name. */
export function hostConnectionLabel({ protocol, serialPort, username, address, port }: Host): string {
  if (protocol === 'serial') return `Serial · ${serialPort || address}`;
  if (protocol === 'telnet') return `Telnet · ${address}:${port || 23}`;
  return `${username ? `${username}@` : ''}${address}:${port}`;
}

/** One section a group that holds matching hosts, in the order of the tree; the ungrouped hosts come after them. */
export function buildLocalHostSections(
  hosts: readonly Host[],
  hostGroups: readonly HostGroup[],
  query: string,
  labels: SectionLabels,
): HostListSection[] {
  const groups = flattenHostGroupsToArray(hostGroups);
  const places = new Map(groups.map(({ group, path }, position) => [group.id, { path, position }]));
  const wanted = query.trim().toLowerCase();

  const sections = new Map<string, HostListSection>();
  for (const host of hosts) {
    const path = places.get(host.groupId)?.path;
    if (wanted && !matches(host, path, wanted)) continue;
    const section = sections.get(host.groupId);
    if (section) section.hosts.push(host);
    else {
      const title = host.groupId ? (path ?? labels.unnamedGroup) : labels.ungrouped;
      sections.set(host.groupId, { id: host.groupId, title, hosts: [host] });
    }
  }
  const position = (section: HostListSection) => places.get(section.id)?.position ?? places.size;
  return [...sections.values()].sort((one, other) => position(one) - position(other));
}

/** How many terminal sessions of each host are open or being opened, by host id. */
export function countActiveSessions(sessions: readonly ManagedSSHSession[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { purpose, status, hostId } of sessions) {
    if (purpose === 'terminal' && status !== 'disconnected')
      counts.set(hostId, (counts.get(hostId) ?? 0) + 1);
  }
  return counts;
}

const matches = (
  { name, customId, address, username, protocol }: Host,
  path: string | undefined,
  wanted: string,
) =>
  [name, customId, address, username, protocolLabel(protocol), path].some((text) =>
    text?.toLowerCase().includes(wanted),
  );
