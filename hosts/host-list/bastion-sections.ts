import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import { type Bastion, isBastionFolder, zorvaneAsset } from '#hosts/bastion.ts';
import type { ZorvaneAsset } from '#session/bastion/zorvane-assets.ts';
import { type HostListItem, type HostListSection, rootSectionId } from './host-list-model.ts';

interface AssetLabels {
  /** For the assets outside any folder. */
  ungrouped: string;
  /** For an asset that doesn't say where it is. */
  unknownPlace: string;
}

/** One section a folder that holds assets, each before its subfolders; the assets outside of any come last. */
export function buildRemoteHostListSections(
  nodes: readonly BastionAssetNode[],
  bastion: Bastion,
  labels: AssetLabels,
): HostListSection[] {
  const sections: HostListSection[] = [];
  const add = (id: string, title: string, level: readonly BastionAssetNode[], groupPath: string) => {
    const items = level
      .filter((node) => !isBastionFolder(node))
      .map((node) => assetItem(zorvaneAsset(node, groupPath), bastion, labels.unknownPlace));
    if (items.length > 0) sections.push({ id, title, items });
  };
  const addBelow = (level: readonly BastionAssetNode[], parents: string[]) => {
    for (const { key, title, children = [] } of level.filter(isBastionFolder)) {
      const folders = [...parents, title];
      const groupPath = folders.join(' / ');
      add(key, groupPath, children, groupPath);
      addBelow(children, folders);
    }
  };
  addBelow(nodes, []);
  add(rootSectionId, labels.ungrouped, nodes, '');
  return sections;
}

/** User name and place of an asset, as far as the instance tells them. */
export function assetConnectionLabel({ extra }: ZorvaneAsset, unknownPlace: string): string {
  const place = extra.network.trim();
  const username = extra.username.trim();
  if (!place) return unknownPlace;
  return username ? `${username}@${place}` : place;
}

function assetItem(asset: ZorvaneAsset, bastion: Bastion, unknownPlace: string): HostListItem {
  const { network, username, remark } = asset.extra;
  return {
    id: asset.id,
    target: { kind: 'zorvane', host: bastion.assetHost(asset), asset, bastion },
    connectionLabel: assetConnectionLabel(asset, unknownPlace),
    searchedTexts: [asset.title, network, username, remark, asset.groupPath],
  };
}
