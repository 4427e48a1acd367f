import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react';
import { activeBastion, type Bastion } from '#hosts/bastion.ts';
import { instanceAssetsState } from '#session/bastion/instance-assets.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { useIsFocused } from '#ui/navigation/screen.tsx';
import type { HostAssets } from './asset-source.ts';
import { buildRemoteHostListSections } from './bastion-sections.ts';

export interface BastionAssets extends HostAssets {
  /** Undefined until the settings have been read; null without an instance. */
  bastion: Bastion | null | undefined;
}

/** The assets of the active instance. They load ahead, and again whenever their list is chosen or comes to the front. */
export function useBastionAssets(isShown: boolean): BastionAssets {
  const { t } = useTranslation('hosts');
  const { data, error: unread, retry: readAgain } = useLibraryData(findActive);
  const bastion = data?.bastion;
  const load = (isWanted: boolean) => {
    // How it goes stands in what is known of it.
    if (bastion && (isWanted || !bastion.known().nodes)) bastion.loadAssets().catch(() => {});
  };
  const ask = useEffectEvent(load);
  const isFocused = useIsFocused();
  // Not at each change of the library.
  const instance = bastion && `${bastion.id} ${bastion.isConnected}`;
  useEffect(() => {
    if (isFocused && instance) ask(isShown);
  }, [isFocused, instance, isShown]);
  useSyncExternalStore(instanceAssetsState.listen, instanceAssetsState.get);
  const { nodes, error, isUpdating } = bastion?.known() ?? {};

  const sections = useMemo(
    () =>
      bastion && nodes
        ? buildRemoteHostListSections(nodes, bastion, {
            ungrouped: t('groups.ungrouped'),
            unknownPlace: t('remoteAssetFallback'),
          })
        : null,
    [bastion, nodes, t],
  );
  return {
    bastion,
    sections,
    isPartial: false,
    error: error ?? unread,
    isUpdating: isUpdating ?? false,
    retry() {
      readAgain();
      load(true);
    },
  };
}

const findActive = async () => ({ bastion: await activeBastion() });
