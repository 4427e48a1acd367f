/*
 * Gives the mention targets of saved hosts, read from storage, and those of an instance, worked
 * out without waiting from the answer the caller already holds.
 */
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import type { Bastion } from '#hosts/bastion.ts';
import type { InstanceAssets } from '#session/bastion/instance-assets.ts';
import type { AIMentionTarget } from './ai-mention.ts';
import { bastionMentions } from './bastion-mention-targets.ts';
import { hostSupportsAI, localMentionTargets } from './local-mention-targets.ts';

export async function loadLocalAIMentionTargets(): Promise<AIMentionTarget[]> {
  const [hosts, hostGroups] = await Promise.all([listHostSummaries(), listHostGroups()]);
  return localMentionTargets(hosts.filter(hostSupportsAI), hostGroups);
}

/** Null until the instance has answered once; empty without a connected one. */
export function zorvaneAIMentionTargets(
  bastion: Bastion | null,
  { nodes, error }: InstanceAssets,
): AIMentionTarget[] | null {
  if (!bastion?.isConnected) return [];
  // A first answer that is an error gives an empty list, not null. If nodes are there beside an
  // error, they are still offered.
  return nodes || error ? bastionMentions(nodes ?? [], bastion).targets : null;
}
