import type { BastionAssetFacts, BastionAssetNode } from '#contract/ssh/bastion.ts';
import { AppError } from '#core/errors/app-error.ts';
import { isPlainRecord } from '#core/plain-record.ts';
import { readList, readText, readTrimmedText, recordReader } from '#core/record-reader.ts';
import { requestZorvaneJSON } from './request-zorvane-json.ts';
import { getActiveZorvaneProfile, type ZorvaneProfile } from './zorvane-profile.ts';
import { getZorvaneSettings } from './zorvane-settings.host.ts';

/** A server that an instance gives access to. */
export interface ZorvaneAsset {
  /** Its key at the instance. */
  id: string;
  title: string;
  /** Titles of the folders around it, joined by " / ". */
  groupPath: string;
  extra: BastionAssetFacts;
}

/** The instance's tree, without empty folders and with SSH assets only. */
export async function loadZorvaneSSHAssets(
  profile: ZorvaneProfile,
  keyword = '',
): Promise<BastionAssetNode[]> {
  requireAccess(profile);
  const query = `?protocol=ssh&keyword=${encodeURIComponent(keyword.trim())}`;
  const answer = (await requestZorvaneJSON(profile, 'GET /api/portal/assets/tree', { query })) ?? [];
  if (!Array.isArray(answer)) throw new AppError('errors:zorvane.invalidAssets');
  return readNodes(answer).flatMap(keepSSHAssets);
}

/** For a screen that has kept only the ids. A blank profile id stands for the active instance. */
export async function resolveZorvaneSSHAsset(wanted: {
  profileId: string;
  assetId: string;
}): Promise<{ profileId: string; asset: ZorvaneAsset }> {
  const settings = await getZorvaneSettings();
  const profileId = wanted.profileId.trim();
  const profile = profileId
    ? settings.profiles.find(({ id }) => id === profileId)
    : getActiveZorvaneProfile(settings);
  if (!profile) throw new AppError('errors:zorvane.instanceMissing');
  const asset = findZorvaneSSHAsset(await loadZorvaneSSHAssets(profile), wanted.assetId.trim());
  if (!asset) throw new AppError('errors:zorvane.assetMissing');
  return { profileId: profile.id, asset };
}

function findZorvaneSSHAsset(
  nodes: readonly BastionAssetNode[],
  assetId: string,
  folders: readonly string[] = [],
): ZorvaneAsset | null {
  for (const { key, title, children, isLeaf, extra } of nodes) {
    if (!isLeaf && children) {
      const found = findZorvaneSSHAsset(children, assetId, [...folders, title]);
      if (found) return found;
    } else if (key === assetId) return { id: key, title, groupPath: folders.join(' / '), extra };
  }
  return null;
}

/** Whether the instance has let this app in. */
export const isConnected = ({ baseUrl, apiToken, isLocked }: ZorvaneProfile): boolean =>
  baseUrl !== '' && (apiToken.trim() !== '' || isLocked === true);

/** Without address and token there is nobody to ask. */
export function requireAccess({ baseUrl, apiToken, isLocked }: ZorvaneProfile): void {
  if (isLocked && !apiToken.trim()) throw new AppError('errors:secretUnreadable');
  if (!baseUrl || !apiToken.trim()) throw new AppError('errors:zorvane.tokenMissing');
}

const readFacts = recordReader<BastionAssetFacts>({
  protocol: readText,
  logo: readText,
  network: readText,
  username: readText,
  remark: readText,
  status: readText,
  wolEnabled: (value) => value === true,
  restrictedShell: (value) => value === true,
});

const readNodes = (nodes: unknown): BastionAssetNode[] =>
  readList(nodes)
    .filter(isPlainRecord)
    .map(readNode)
    .filter(({ key }) => key);

function readNode(node: Record<string, unknown>): BastionAssetNode {
  const key = readTrimmedText(node.key);
  const children = Array.isArray(node.children) ? readNodes(node.children) : undefined;
  return {
    key,
    title: readTrimmedText(node.title) || key,
    ...(children && { children }),
    isLeaf: typeof node.isLeaf === 'boolean' ? node.isLeaf : !children,
    extra: readFacts(node.extra),
  };
}

function keepSSHAssets(node: BastionAssetNode): BastionAssetNode[] {
  if (!node.isLeaf && node.children) {
    const children = node.children.flatMap(keepSSHAssets);
    return children.length > 0 ? [{ ...node, children }] : [];
  }
  return ['', 'ssh'].includes(node.extra.protocol.trim().toLowerCase()) ? [node] : [];
}
