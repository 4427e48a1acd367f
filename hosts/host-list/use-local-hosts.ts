import { useMemo } from 'react';
import { listHostGroups } from '#core/hosts/host-group-store.ts';
import { flattenHostGroups, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { type HostSummary, listFirstHostSummaries, listHostSummaries } from '#core/hosts/host-summaries.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import type { HostAssets } from './asset-source.ts';
import { buildLocalHostSections } from './host-list-model.ts';

/** More than a window shows. */
const firstCount = 40;

interface Library {
  hostGroups: readonly HostGroup[];
  hosts: readonly HostSummary[];
  /** Only while most of the hosts are still to come. */
  counts?: ReadonlyMap<string, number>;
}

/** The saved hosts by group. Those that the list begins with are there long before thousands have been read. */
export function useLocalHosts(): HostAssets {
  const { t } = useTranslation('hosts');
  const { data, error, retry } = useLibraryData(readLibrary);
  const sections = useMemo(
    () =>
      data &&
      buildLocalHostSections(
        data.hosts,
        data.hostGroups,
        { ungrouped: t('groups.ungrouped'), unnamedGroup: t('groups.unnamed') },
        data.counts,
      ),
    [data, t],
  );
  return { sections, isPartial: data?.counts !== undefined, error, isUpdating: false, retry };
}

async function readLibrary(showPart: (part: Library) => void): Promise<Library> {
  const hostGroups = await listHostGroups();
  const first = await listFirstHostSummaries([...flattenHostGroups(hostGroups).keys()], firstCount);
  if (first.hosts.length > 0) showPart({ hostGroups, ...first });
  return { hostGroups, hosts: await listHostSummaries() };
}
