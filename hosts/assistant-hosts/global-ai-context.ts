import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { Host } from '#core/hosts/host.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { flattenHostGroupsToArray, type HostGroup } from '#core/hosts/host-group-tree.ts';
import { listHosts } from '#core/hosts/host-store.host.ts';
import { listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { activeBastion } from '#hosts/bastion.ts';
import { hostLabel, joined } from '#hosts/host-picker/host-picker-target.ts';
import { buildHostSSHConnectionConfig } from '#session/connection-config.ts';
import type { AIMentionTarget } from './ai-mention.ts';
import { bastionMentions } from './bastion-mention-targets.ts';
import { hostSupportsAI, localMentionTargets } from './local-mention-targets.ts';

export interface AIGlobalContext {
  targets: AIMentionTarget[];
  /**
   * With passwords, keys and tokens in clear, for `startAI` alone: never log, store or show them, and never keep them in
   * the state of a screen.
   */
  globalHosts: AIGlobalHost[];
  /** One text for each source that could not be read; the other one is still there. */
  warnings: string[];
}

interface ContextOptions {
  includeHostRemark?: boolean;
}

type SourceContext = Omit<AIGlobalContext, 'warnings'>;

/** Everything that the assistant may work on when it is not bound to one terminal. */
export async function loadGlobalAIContext(options: ContextOptions = {}): Promise<AIGlobalContext> {
  const warnings: string[] = [];
  const [local, bastion] = await Promise.allSettled([loadLocalContext(options), loadBastionContext(options)]);
  if (local.status === 'rejected') {
    warnings.push(i18n.t('errors:mentions.localHosts', { message: translateError(local.reason) }));
  }
  if (bastion.status === 'rejected') warnings.push(`Zorvane：${translateError(bastion.reason)}`);
  const found = [local, bastion].flatMap((source) => (source.status === 'fulfilled' ? [source.value] : []));
  return {
    targets: found.flatMap(({ targets }) => targets),
    globalHosts: found.flatMap(({ globalHosts }) => globalHosts),
    warnings,
  };
}

export async function loadLocalAIMentionTargets(): Promise<AIMentionTarget[]> {
  const [hosts, hostGroups] = await Promise.all([listHostSummaries(), listHostGroups()]);
  return localMentionTargets(hosts.filter(hostSupportsAI), hostGroups);
}

/** Empty without a connected instance. */
export async function loadZorvaneAIMentionTargets(): Promise<AIMentionTarget[]> {
  const bastion = await activeBastion();
  return bastion?.isConnected ? bastionMentions(await bastion.loadAssets(), bastion).targets : [];
}

/** So many at a time: thousands of hosts must not hold up what terminals send meanwhile. */
const hostsAtOnce = 20;

async function loadLocalContext(options: ContextOptions): Promise<SourceContext> {
  const [allHosts, hostGroups] = await Promise.all([listHosts(), listHostGroups()]);
  const hosts = allHosts.filter(hostSupportsAI);
  const paths = new Map(flattenHostGroupsToArray(hostGroups).map(({ group, path }) => [group.id, path]));
  const memberships = groupMemberships(hostGroups);
  const globalHosts: AIGlobalHost[] = [];
  for (let index = 0; index < hosts.length; index += hostsAtOnce) {
    const some = hosts.slice(index, index + hostsAtOnce).map(async (host): Promise<AIGlobalHost> => {
      const { id, port, groupId, restrictedShell, environment, aiCommandPolicy } = host;
      const searchText = paths.get(groupId);
      const remark = options.includeHostRemark ? host.remark?.trim() : '';
      return {
        source: 'local',
        id,
        name: hostLabel(host),
        address: host.address.trim(),
        port,
        ...(groupId && { groupId }),
        groupIds: groupId ? (memberships.get(groupId) ?? [groupId]) : [],
        ...(searchText && { searchText }),
        ...(remark && { remark }),
        restrictedShell,
        ...(environment && { environment }),
        aiCommandPolicy,
        ...(await connectionTo(host)),
      };
    });
    globalHosts.push(...(await Promise.all(some)));
  }
  return { targets: localMentionTargets(hosts, hostGroups), globalHosts };
}

async function connectionTo(
  host: Host,
): Promise<{ connection: SSHConnectionConfig } | { connectionError: string }> {
  try {
    return { connection: await buildHostSSHConnectionConfig(host) };
  } catch (error) {
    return { connectionError: translateError(error) };
  }
}

/** Group id to the ids from the top level down to it. */
function groupMemberships(
  tree: readonly HostGroup[],
  parents: readonly string[] = [],
): ReadonlyMap<string, string[]> {
  return new Map(
    tree.flatMap(({ id, children = [] }) => {
      const ids = [...parents, id];
      return [[id, ids] as const, ...groupMemberships(children, ids)];
    }),
  );
}

async function loadBastionContext(options: ContextOptions): Promise<SourceContext> {
  const bastion = await activeBastion();
  if (!bastion?.isConnected) return { targets: [], globalHosts: [] };
  const { targets, assets } = bastionMentions(await bastion.loadAssets(), bastion);
  const connections = await bastion.buildConnections(assets.map(({ asset }) => asset)).then(
    (configs) => (index: number) => ({ connection: configs[index] as SSHConnectionConfig }),
    (error) => {
      const connectionError = translateError(error);
      return () => ({ connectionError });
    },
  );
  const globalHosts = assets.map(({ target, asset, folderKeys }, index): AIGlobalHost => {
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
      ...(options.includeHostRemark && { remark: joined(' / ', groupPath, extra.network, extra.remark) }),
      restrictedShell: extra.restrictedShell,
      ...connections(index),
    };
  });
  return { targets, globalHosts };
}
