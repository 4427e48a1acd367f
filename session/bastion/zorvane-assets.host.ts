import { isPlainRecord } from '#contract/plain-record.ts';
import type { BastionAssetFacts, BastionAssetNode } from '#contract/ssh/bastion.ts';
import { AppError } from '#core/errors/app-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { readList, readText, readTrimmedText, recordReader } from '#core/record-reader.ts';
import { instanceAssetsState, tellOfInstance } from './instance-assets.ts';
import { requestZorvaneJSON } from './request-zorvane-json.ts';
import { requireZorvaneProfile } from './stored-zorvane-settings.ts';
import type { ZorvaneAsset } from './zorvane-assets.ts';

const running = new Map<string, Promise<BastionAssetNode[]>>();

/**
 * Asks the instance for its tree, without empty folders and with SSH assets only: once for all who want it at the same time.
 * What comes of it also stands in `instanceAssetsState`.
 */
export function loadZorvaneSSHAssets(profileId: string): Promise<BastionAssetNode[]> {
  const load = running.get(profileId) ?? ask(profileId).finally(() => running.delete(profileId));
  running.set(profileId, load);
  return load;
}

async function ask(profileId: string): Promise<BastionAssetNode[]> {
  tellOfInstance(profileId, { isUpdating: true });
  try {
    const profile = await requireZorvaneProfile(profileId);
    const query = '?protocol=ssh&keyword=';
    const answer = (await requestZorvaneJSON(profile, 'GET /api/portal/assets/tree', { query })) ?? [];
    if (!Array.isArray(answer)) throw new AppError('errors:zorvane.invalidAssets');
    const nodes = readNodes(answer).flatMap(keepSSHAssets);
    tellOfInstance(profileId, { nodes, error: null, isUpdating: false });
    return nodes;
  } catch (error) {
    tellOfInstance(profileId, { error: translateError(error), isUpdating: false });
    throw error;
  }
}

/** For who has kept only the ids: a blank one stands for the active instance. While that is away, its last answer counts. */
export async function resolveZorvaneSSHAsset(wanted: {
  profileId: string;
  assetId: string;
}): Promise<{ profileId: string; asset: ZorvaneAsset }> {
  const { id: profileId } = await requireZorvaneProfile(wanted.profileId);
  const nodes = await loadZorvaneSSHAssets(profileId).catch((error) => {
    const known = instanceAssetsState.get()[profileId]?.nodes;
    if (!known) throw error;
    return known;
  });
  const asset = findZorvaneSSHAsset(nodes, wanted.assetId.trim());
  if (!asset) throw new AppError('errors:zorvane.assetMissing');
  return { profileId, asset };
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

/** In characters. The page lays out whole what it shows beside the list. */
const longestFact = 2000;
/** A picture may stand there. */
const longestLogo = 1_000_000;

const readFact = (value: unknown): string => readText(value).slice(0, longestFact);

const readFacts = recordReader<BastionAssetFacts>({
  protocol: readFact,
  logo: (value) => (readText(value).length > longestLogo ? '' : readText(value)),
  network: readFact,
  username: readFact,
  remark: readFact,
  status: readFact,
  wolEnabled: (value) => value === true,
  restrictedShell: (value) => value === true,
});

/** The page puts the titles of all folders around an asset together: without limits they would fill its memory. */
const deepestFolder = 20;
const longestTitle = 200;

const readNodes = (nodes: unknown, depth = 0): BastionAssetNode[] =>
  readList(depth < deepestFolder ? nodes : [])
    .filter(isPlainRecord)
    .map((node) => readNode(node, depth))
    .filter(({ key }) => key);

function readNode(node: Record<string, unknown>, depth: number): BastionAssetNode {
  const key = readTrimmedText(node.key);
  const children = Array.isArray(node.children) ? readNodes(node.children, depth + 1) : undefined;
  return {
    key,
    title: (readTrimmedText(node.title) || key).slice(0, longestTitle),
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
