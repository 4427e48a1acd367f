/*
 * Lists the saved hosts for the assistant. Hosts and groups are read together, two lookups by
 * group id are built once, and each supported host then becomes an entry. Entries name their
 * fields one by one, so a new field of a host, secret or not, stays out until it is added here.
 */
import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { listHosts } from '#core/hosts/host-store.host.ts';
import { wayTo } from '#core/hosts/way-to-host.ts';
import { hostSupportsAI } from '#hosts/assistant-hosts/local-mention-targets.ts';
import { hostLabel } from '#hosts/host-picker/host-picker-target.ts';

/** The saved hosts that the assistant may work on, without their logins. */
export async function listSavedAIHosts(includeRemark: boolean): Promise<AIGlobalHost[]> {
  const [hosts, hostGroups] = await Promise.all([listHosts(), listHostGroups()]);
  // Holds the readable path, such as "Europe/Rack"; `memberships` holds the ids along the same
  // path.
  const paths = new Map(flattenHostGroupsToArray(hostGroups).map(({ group, path }) => [group.id, path]));
  const memberships = groupMemberships(hostGroups);
  return hosts.filter(hostSupportsAI).map((host) => {
    const { id, port, groupId, restrictedShell, aiCommandPolicy } = host;
    const customId = host.customId?.trim();
    const searchText = paths.get(groupId);
    const remark = includeRemark ? host.remark?.trim() : '';
    // Empty optional values leave their key out altogether. A group id that isn't in the tree
    // stands alone in `groupIds`.
    return {
      source: 'local',
      id,
      name: hostLabel(host),
      address: host.address.trim(),
      port,
      way: wayTo(host),
      ...(groupId && { groupId }),
      groupIds: groupId ? (memberships.get(groupId) ?? [groupId]) : [],
      ...(searchText && { searchText }),
      ...(customId && { customId }),
      ...(remark && { remark }),
      restrictedShell,
      aiCommandPolicy,
    };
  });
}

/** Group id to the ids from the top level down to it. */
function groupMemberships(
  tree: readonly HostGroup[],
  parents: readonly string[] = [],
): ReadonlyMap<string, string[]> {
  return new Map(
    tree.flatMap(({ id, children = [] }) => {
      // With Rack inside Europe, Europe maps to [Europe] and Rack to [Europe, Rack].
      const ids = [...parents, id];
      return [[id, ids] as const, ...groupMemberships(children, ids)];
    }),
  );
}
