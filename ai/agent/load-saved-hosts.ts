import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { Host } from '#core/hosts/host.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { listHosts } from '#core/hosts/host-store.host.ts';
import { hostSupportsAI } from '#hosts/assistant-hosts/local-mention-targets.ts';
import { hostLabel } from '#hosts/host-picker/host-picker-target.ts';
import { buildHostSSHConnectionConfig } from '#session/connection-config.ts';

/** So many at a time: thousands of hosts must not hold up what terminals send meanwhile. */
const hostsAtOnce = 20;

/**
 * Every saved host that the assistant can work on, with passwords, keys and tokens in clear: for the engine alone, never
 * for a page, a log or the disk.
 */
export async function loadSavedHosts(includeRemark: boolean): Promise<AIGlobalHost[]> {
  const [allHosts, hostGroups] = await Promise.all([listHosts(), listHostGroups()]);
  const hosts = allHosts.filter(hostSupportsAI);
  const paths = new Map(flattenHostGroupsToArray(hostGroups).map(({ group, path }) => [group.id, path]));
  const memberships = groupMemberships(hostGroups);
  const globalHosts: AIGlobalHost[] = [];
  for (let index = 0; index < hosts.length; index += hostsAtOnce) {
    const some = hosts.slice(index, index + hostsAtOnce).map(async (host): Promise<AIGlobalHost> => {
      const { id, port, groupId, restrictedShell, environment, aiCommandPolicy } = host;
      const searchText = paths.get(groupId);
      const remark = includeRemark ? host.remark?.trim() : '';
      return {
        source: 'local',
        id,
        name: hostLabel(host),
        address: host.address.trim(),
        port,
        ...(groupId && { groupId }),
        groupIds: groupId ? (memberships.get(groupId) ?? [groupId]) : [],
        ...(searchText && { searchText }),
        ...(remark && { remark }),
        restrictedShell,
        ...(environment && { environment }),
        aiCommandPolicy,
        ...(await connectionTo(host)),
      };
    });
    globalHosts.push(...(await Promise.all(some)));
  }
  return globalHosts;
}

async function connectionTo(
  host: Host,
): Promise<{ connection: SSHConnectionConfig } | { connectionError: string }> {
  try {
    return { connection: await buildHostSSHConnectionConfig(host) };
  } catch (error) {
    return { connectionError: translateError(error) };
  }
}

/** Group id to the ids from the top level down to it. */
function groupMemberships(
  tree: readonly HostGroup[],
  parents: readonly string[] = [],
): ReadonlyMap<string, string[]> {
  return new Map(
    tree.flatMap(({ id, children = [] }) => {
      const ids = [...parents, id];
      return [[id, ids] as const, ...groupMemberships(children, ids)];
    }),
  );
}
