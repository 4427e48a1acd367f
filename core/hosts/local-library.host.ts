import { listHostGroups } from './host-group-store.host.ts';
import { flattenHostGroups, type HostGroup } from './host-group-tree.ts';
import {
  countHostsByGroup,
  type HostSummary,
  listFirstHostSummaries,
  listHostSummaries,
} from './host-summaries.host.ts';

export interface LocalLibrary {
  hostGroups: readonly HostGroup[];
  hosts: readonly HostSummary[];
  /** Only while most of the hosts are still to come: how many each group has, by its id. */
  counts?: Readonly<Record<string, number>>;
}

export async function readLocalLibrary(): Promise<LocalLibrary> {
  const [hostGroups, hosts] = await Promise.all([listHostGroups(), listHostSummaries()]);
  return { hostGroups, hosts };
}

/** More than a window shows. */
const firstCount = 40;

/** The hosts that the list begins with, long before thousands have been read. Null when there are none. */
export async function readLibraryStart(): Promise<LocalLibrary | null> {
  const [hostGroups, counts] = await Promise.all([listHostGroups(), countHostsByGroup()]);
  // After them come the hosts of no group, or of one that is gone.
  const groupIds = new Set([...flattenHostGroups(hostGroups).keys(), ...Object.keys(counts)]);
  const hosts = await listFirstHostSummaries([...groupIds], firstCount);
  return hosts.length > 0 ? { hostGroups, hosts, counts } : null;
}
