import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { bastionMentions } from '#hosts/assistant-hosts/bastion-mention-targets.ts';
import { activeBastion } from '#hosts/bastion.ts';
import { joined } from '#hosts/host-picker/host-picker-target.ts';
import { listSavedAIHosts } from './saved-hosts.host.ts';

export interface AIGlobalContext {
  globalHosts: AIGlobalHost[];
  /** One text for each source that could not be read; the other one is still there. */
  warnings: string[];
}

/** Everything that the assistant may work on when it is not bound to one terminal. */
export async function loadGlobalAIContext(includeRemark: boolean): Promise<AIGlobalContext> {
  const warnings: string[] = [];
  const [saved, assets] = await Promise.allSettled([
    listSavedAIHosts(includeRemark),
    listBastionAIHosts(includeRemark),
  ]);
  if (saved.status === 'rejected') {
    warnings.push(i18n.t('errors:mentions.localHosts', { message: translateError(saved.reason) }));
  }
  if (assets.status === 'rejected') warnings.push(`Zorvane：${translateError(assets.reason)}`);
  return {
    globalHosts: [saved, assets].flatMap((source) => (source.status === 'fulfilled' ? source.value : [])),
    warnings,
  };
}

async function listBastionAIHosts(includeRemark: boolean): Promise<AIGlobalHost[]> {
  const bastion = await activeBastion();
  if (!bastion?.isConnected) return [];
  const { nodes, error } = bastion.known();
  // No question waits for it: what it answers is there for the next one.
  if (!nodes) void bastion.loadAssets().catch(() => {});
  if (!nodes && error) throw AppError.fromMessage(error);
  const { assets } = bastionMentions(nodes ?? [], bastion);
  return assets.map(({ target, asset, folderKeys }) => {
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
    };
  });
}
