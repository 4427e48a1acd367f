/*
 * Builds the mention targets of saved hosts and their groups from lists already loaded. Groups are
 * flattened first, which gives each its full path; the paths then serve both the groups' details
 * and the hosts' `groupPath`.
 */
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { subtreeHostCounts } from '#hosts/groups/subtree-host-counts.ts';
import { hostLabel, joined } from '#hosts/host-picker/host-picker-target.ts';
import { type AIMention, type AIMentionTarget, mentionKey } from './ai-mention.ts';

/** The assistant works over SSH only. */
export const hostSupportsAI = ({ protocol }: HostSummary): boolean => protocol === 'ssh';

/** Every group with hosts in it or below it, then the hosts. */
export function localMentionTargets(
  hosts: readonly HostSummary[],
  hostGroups: readonly HostGroup[],
): AIMentionTarget[] {
  const groups = flattenHostGroupsToArray(hostGroups);
  const paths = new Map(groups.map(({ group, path }) => [group.id, path]));
  // Counts just the hosts passed in, those of subgroups included: a host in Europe/Rack counts for
  // Rack and for Europe.
  const countsByGroup = subtreeHostCounts(hostGroups, hosts);

  const groupTargets = groups.flatMap(({ group: { id, name }, path }): AIMentionTarget[] => {
    const count = countsByGroup.get(id) ?? 0;
    if (count === 0) return [];
    const mention: AIMention = { type: 'group', source: 'local', id, name };
    const detail = joined(' · ', path, i18n.t('errors:mentions.hostCount', { count }));
    return [{ kind: 'group', source: 'local', key: mentionKey(mention), label: name, detail, mention }];
  });
  const hostTargets = hosts.map((host): AIMentionTarget => {
    const mention: AIMention = { type: 'host', source: 'local', id: host.id, name: hostLabel(host) };
    // Without a port, or with port 0, the address stands alone, with no colon.
    const address = joined(':', host.address, host.port ? String(host.port) : '');
    return {
      kind: 'host',
      source: 'local',
      key: mentionKey(mention),
      label: mention.name,
      detail: joined(' · ', joined('@', host.username, address) || host.id, host.remark),
      mention,
      host,
      groupPath: host.groupId ? (paths.get(host.groupId) ?? i18n.t('errors:mentions.unnamedGroup')) : '',
    };
  });
  return [...groupTargets, ...hostTargets];
}
