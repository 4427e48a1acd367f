/*
 * Loads what the assistant can be pointed at: mention targets of saved hosts and of the active
 * instance, and the instance's assets with their connections. Each function reads its sources anew
 * on every call. For the instance, targets and hosts come from the same tree walk, so their ids
 * agree. An instance that is absent or not connected yields empty lists, while a failure to load
 * its assets rejects.
 */
import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { activeBastion } from '#hosts/bastion.ts';
import { joined } from '#hosts/host-picker/host-picker-target.ts';
import type { AIMentionTarget } from './ai-mention.ts';
import { bastionMentions } from './bastion-mention-targets.ts';
import { hostSupportsAI, localMentionTargets } from './local-mention-targets.ts';

export async function loadLocalAIMentionTargets(): Promise<AIMentionTarget[]> {
  const [hosts, hostGroups] = await Promise.all([listHostSummaries(), listHostGroups()]);
  // Filtered before the groups are counted, so a group with telnet hosts alone gets no target.
  return localMentionTargets(hosts.filter(hostSupportsAI), hostGroups);
}

/** Empty without a connected instance. */
export async function loadZorvaneAIMentionTargets(): Promise<AIMentionTarget[]> {
  const bastion = await activeBastion();
  return bastion?.isConnected ? bastionMentions(await bastion.loadAssets(), bastion).targets : [];
}

/**
 * The assets of the active instance that the assistant may work on, with tokens in clear: for `startAI` alone. Never log,
 * store or show them, and never keep them in the state of a screen.
 */
export async function loadBastionAIHosts(includeRemark: boolean): Promise<AIGlobalHost[]> {
  const bastion = await activeBastion();
  if (!bastion?.isConnected) return [];
  const { assets } = bastionMentions(await bastion.loadAssets(), bastion);
  // Both outcomes become a function from an asset's position to its part of the result. If
  // building fails, the assets are still returned, each with the same translated error instead of
  // a connection.
  const connections = await bastion.buildConnections(assets.map(({ asset }) => asset)).then(
    (configs) => (index: number) => ({ connection: configs[index] as SSHConnectionConfig }),
    (error) => {
      const connectionError = translateError(error);
      return () => ({ connectionError });
    },
  );
  // `index` ties an asset to its connection: the third asset takes `configs[2]`. Filtering or
  // sorting `assets` after the connections are built would give hosts the wrong ones.
  return assets.map(({ target, asset, folderKeys }, index): AIGlobalHost => {
    // At the top level the path is empty and `groupId` is left out. For "db" in "Folder" (key
    // "f"), `groupId` is the title path "Folder", while `groupIds` is ["f"], the id that the
    // folder's mention carries.
    const { groupPath, extra } = asset;
    return {
      source: 'zorvane',
      profileId: bastion.id,
      id: target.mention.id,
      name: target.label,
      address: bastion.label,
      port: bastion.port,
      ...(groupPath && { groupId: groupPath }),
      groupIds: [...folderKeys],
      searchText: joined(' ', groupPath, extra.network, extra.username),
      ...(includeRemark && { remark: joined(' / ', groupPath, extra.network, extra.remark) }),
      restrictedShell: extra.restrictedShell,
      ...connections(index),
    };
  });
}
