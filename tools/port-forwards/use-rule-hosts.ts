import { useEffect, useMemo, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { buildZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { bastionMentions } from '#hosts/assistant-hosts/bastion-mention-targets.ts';
import { activeBastion } from '#hosts/bastion.ts';
import { buildLocalHostPickerTargets, type HostPickerTarget } from '#hosts/host-picker/host-picker-target.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import type { RuleDraft } from './rule-draft.ts';

/** As rules keep it. */
export type ChosenHost = Pick<RuleDraft, 'hostId' | 'assetName' | 'assetDescription'>;

/** Its key is the `hostId` of the rules that go through it. */
export type RuleHost = HostPickerTarget & { kind: 'host' };

export interface RuleHosts {
  local: readonly RuleHost[];
  /** Null without an instance. */
  bastion: { label: string; assets: readonly RuleHost[]; isLoading: boolean; error: string | null } | null;
  /** Why the saved hosts can't be shown. */
  error: string | null;
  /** Undefined when it is gone, or no SSH host any more. An asset is known by its name before its instance answers. */
  find: (chosen: ChosenHost) => { name: string; logo?: string | undefined } | undefined;
}

const readLocalHosts = async (): Promise<RuleHost[]> => {
  const [hosts, groups] = await Promise.all([listHostSummaries(), listHostGroups()]);
  const targets = buildLocalHostPickerTargets(
    hosts.filter(({ protocol }) => protocol === 'ssh'),
    groups,
  );
  return targets.filter((target) => target.kind === 'host');
};

/** All that a port forward can go through. */
export function useRuleHosts(): RuleHosts {
  const { data: local, error } = useLibraryData(readLocalHosts);
  const [bastion, setBastion] = useState<RuleHosts['bastion']>(null);

  useEffect(() => {
    void (async () => {
      const active = await activeBastion().catch(() => null);
      if (!active) return;
      const { id, label } = active;
      setBastion({ label, assets: [], isLoading: true, error: null });
      try {
        const { assets } = bastionMentions(await active.loadAssets(), active);
        const hosts = assets.flatMap(({ target, asset }): RuleHost[] =>
          target.kind === 'host' ? [{ ...target, key: buildZorvanePortForwardTarget(id, asset.id) }] : [],
        );
        setBastion({ label, assets: hosts, isLoading: false, error: null });
      } catch (reason) {
        setBastion({ label, assets: [], isLoading: false, error: translateError(reason) });
      }
    })();
  }, []);

  return useMemo(() => {
    const all = [...(local ?? []), ...(bastion?.assets ?? [])];
    return {
      local: local ?? [],
      bastion,
      error,
      find({ hostId, assetName }) {
        const found = all.find(({ key }) => key === hostId);
        if (found) return { name: found.label, logo: found.host.logo };
        return assetName ? { name: assetName } : undefined;
      },
    };
  }, [local, bastion, error]);
}
