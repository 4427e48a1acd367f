import { useMemo } from 'react';
import { listHostGroups } from '../../core/hosts/host-group-store.ts';
import { listHostSummaries } from '../../core/hosts/host-summaries.ts';
import { useTranslation } from '../../ui/language/use-translation.ts';
import { useLibraryData } from '../library/use-library-data.ts';
import type { HostAssets } from './asset-source.ts';
import { buildLocalHostSections } from './host-list-model.ts';

/** The saved hosts by group. */
export function useLocalHosts(): HostAssets {
  const { t } = useTranslation('hosts');
  const { data, error, retry } = useLibraryData(readLibrary);
  const sections = useMemo(
    () =>
      data &&
      buildLocalHostSections(data.hosts, data.hostGroups, {
        ungrouped: t('groups.ungrouped'),
        unnamedGroup: t('groups.unnamed'),
      }),
    [data, t],
  );
  return { sections, error, isUpdating: false, retry };
}

/** One after the other: what else the screen asks for must not wait behind thousands of hosts. */
async function readLibrary() {
  const hostGroups = await listHostGroups();
  return { hostGroups, hosts: await listHostSummaries() };
}
