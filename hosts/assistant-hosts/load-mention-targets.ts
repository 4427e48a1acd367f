import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { activeBastion } from '#hosts/bastion.ts';
import type { AIMentionTarget } from './ai-mention.ts';
import { bastionMentions } from './bastion-mention-targets.ts';
import { hostSupportsAI, localMentionTargets } from './local-mention-targets.ts';

export async function loadLocalAIMentionTargets(): Promise<AIMentionTarget[]> {
  const [hosts, hostGroups] = await Promise.all([listHostSummaries(), listHostGroups()]);
  return localMentionTargets(hosts.filter(hostSupportsAI), hostGroups);
}

/** Empty without a connected instance. */
export async function loadZorvaneAIMentionTargets(): Promise<AIMentionTarget[]> {
  const bastion = await activeBastion();
  return bastion?.isConnected ? bastionMentions(await bastion.loadAssets(), bastion).targets : [];
}
