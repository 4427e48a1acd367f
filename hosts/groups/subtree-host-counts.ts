/*
 * Adds up hosts per group from the leaves of the tree upwards, leaving out hosts without a group.
 */
import type { Host } from '#core/hosts/host.ts';
import type { HostGroup } from '#core/hosts/host-group-tree.ts';

/** How many hosts each group holds, with those of the groups below it. */
export function subtreeHostCounts(
  groups: readonly HostGroup[],
  hosts: readonly Pick<Host, 'groupId'>[],
): ReadonlyMap<string, number> {
  const own = new Map<string, number>();
  for (const { groupId } of hosts) if (groupId) own.set(groupId, (own.get(groupId) ?? 0) + 1);

  const counts = new Map<string, number>();
  // Children are counted first: with 2 hosts of its own and a child holding 3, a group gets 5 and
  // the child 3.
  const count = ({ id, children = [] }: HostGroup): number => {
    const total = children.reduce((sum, child) => sum + count(child), own.get(id) ?? 0);
    counts.set(id, total);
    return total;
  };
  groups.forEach(count);
  return counts;
}
