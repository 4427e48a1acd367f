import { useMemo } from 'react';
import { type LocalLibrary, readLibraryStart, readLocalLibrary } from '#core/hosts/local-library.host.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import type { HostAssets } from './asset-source.ts';
import { buildLocalHostSections } from './host-list-model.ts';
import { libraryReadAhead } from './read-ahead.ts';

/** The saved hosts by group. Those that the list begins with are there long before thousands have been read. */
export function useLocalHosts(): HostAssets {
  const { t } = useTranslation('hosts');
  const { data, error, retry } = useLibraryData(readLibrary, libraryReadAhead);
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

/** Until the whole list is there, its beginning is shown. */
async function readLibrary(showPart: ((part: LocalLibrary) => void) | null): Promise<LocalLibrary> {
  const start = showPart && (await readLibraryStart());
  if (start) showPart(start);
  return readLocalLibrary();
}
