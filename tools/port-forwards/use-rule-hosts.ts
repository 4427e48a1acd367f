import { useMemo } from 'react';
import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { buildZorvanePortForwardTarget } from '#core/port-forwards/zorvane-port-forward-target.ts';
import { bastionMentions } from '#hosts/assistant-hosts/bastion-mention-targets.ts';
import type { Bastion } from '#hosts/bastion.ts';
import { buildLocalHostPickerTargets, type HostPickerTarget } from '#hosts/host-picker/host-picker-target.ts';
import { useActiveBastion } from '#hosts/use-active-bastion.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import type { RuleDraft } from './rule-draft.ts';

/** As rules keep it. */
export type ChosenHost = Pick<RuleDraft, 'hostId' | 'assetName' | 'assetDescription'>;

/** Its key is the `hostId` of the rules that go through it. */
export type RuleHost = HostPickerTarget & { kind: 'host' };

export interface RuleHosts {
  local: readonly RuleHost[];
  /** Null without an instance. */
  bastion: {
    label: string;
    assets: readonly RuleHost[];
    isLoading: boolean;
    error: string | null;
    signIn: (() => void) | null;
  } | null;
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
  const { bastion: active, known, signIn } = useActiveBastion();
  const { nodes, error: failure } = known;
  const assets = useMemo(() => (active && nodes ? ruleAssets(nodes, active) : []), [active, nodes]);
  const bastion = active && {
    label: active.label,
    assets,
    isLoading: !nodes && !failure,
    error: failure,
    signIn,
  };

  const all = [...(local ?? []), ...assets];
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
}

const ruleAssets = (nodes: readonly BastionAssetNode[], bastion: Bastion): RuleHost[] =>
  bastionMentions(nodes, bastion).assets.flatMap(({ target, asset }) =>
    target.kind === 'host' ? [{ ...target, key: buildZorvanePortForwardTarget(bastion.id, asset.id) }] : [],
  );
