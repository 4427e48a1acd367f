import { useMemo, useState, useSyncExternalStore } from 'react';
import { activeBastion, type Bastion } from '#hosts/bastion.ts';
import { instanceAssetsState } from '#session/bastion/instance-assets.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import type { HostAssets } from './asset-source.ts';
import { buildRemoteHostListSections } from './bastion-sections.ts';

export interface BastionAssets extends HostAssets {
  /** Undefined until the settings have been read; null without an instance. */
  bastion: Bastion | null | undefined;
}

/** The assets of the active instance. They load ahead, and again whenever their list comes to the front. */
export function useBastionAssets(isShown: boolean): BastionAssets {
  const { t } = useTranslation('hosts');
  const [bastion, setBastion] = useState<Bastion | null>();
  const load = async () => {
    const active = await activeBastion().catch(() => null);
    setBastion(active);
    // How it goes stands in what is known of it.
    if (active && (isShown || !active.known().nodes)) await active.loadAssets().catch(() => {});
  };
  useFocusEffect(() => void load());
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
    error: error ?? null,
    isUpdating: isUpdating ?? false,
    retry: () => void load(),
  };
}
