import { useMemo, useRef, useState } from 'react';
import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { activeBastion, type Bastion } from '#hosts/bastion.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import type { HostAssets } from './asset-source.ts';
import { buildRemoteHostListSections } from './bastion-sections.ts';

interface LoadedAssets {
  bastion: Bastion;
  nodes: BastionAssetNode[] | null;
  error: string | null;
  isUpdating: boolean;
}

export interface BastionAssets extends HostAssets {
  /** Undefined until the settings have been read; null without an instance. */
  bastion: Bastion | null | undefined;
}

/** The assets of the active instance. They load ahead, and again whenever their list comes to the front. */
export function useBastionAssets(isShown: boolean): BastionAssets {
  const { t } = useTranslation('hosts');
  const [loaded, setLoaded] = useState<LoadedAssets | null>();
  const newestLoad = useRef(0);

  const load = async () => {
    const number = ++newestLoad.current;
    const bastion = await activeBastion().catch(() => null);
    if (number !== newestLoad.current) return;
    const last = loaded?.bastion.id === bastion?.id ? loaded : null;
    if (!bastion || (last?.nodes && !isShown)) {
      setLoaded(bastion && last ? { ...last, bastion } : null);
      return;
    }
    const nodes = last?.nodes ?? null;
    setLoaded({ bastion, nodes, error: null, isUpdating: true });
    const answer = await bastion.loadAssets().then(
      (fresh) => ({ nodes: fresh, error: null }),
      (error) => ({ nodes, error: translateError(error) }),
    );
    if (number === newestLoad.current) setLoaded({ bastion, ...answer, isUpdating: false });
  };
  useFocusEffect(() => void load());

  const bastion = loaded?.bastion;
  const nodes = loaded?.nodes;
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
    bastion: loaded === null ? null : loaded?.bastion,
    sections,
    isPartial: false,
    error: loaded?.error ?? null,
    isUpdating: loaded?.isUpdating ?? false,
    retry: () => void load(),
  };
}
