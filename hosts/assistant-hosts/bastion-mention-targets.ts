/*
 * Turns the asset tree of one instance into entries that a message to the assistant can name. A
 * recursive walk collects two lists at once: targets for the picker, with folders and assets mixed
 * in display order, and assets alone, each with its target and the folders around it. Both lists
 * share the same target objects, so what is picked and what is later connected to carry the same
 * mention.
 */
import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import { i18n } from '#core/localization/i18n.ts';
import { type Bastion, isBastionFolder, zorvaneAsset } from '#hosts/bastion.ts';
import { assetConnectionLabel } from '#hosts/host-list/bastion-sections.ts';
import { joined } from '#hosts/host-picker/host-picker-target.ts';
import type { ZorvaneAsset } from '#session/bastion/zorvane-assets.ts';
import { type AIMention, type AIMentionTarget, mentionKey } from './ai-mention.ts';

export interface MentionedAsset {
  target: AIMentionTarget;
  asset: ZorvaneAsset;
  /** Keys of the folders around it, from the top down. */
  folderKeys: readonly string[];
}

export interface BastionMentions {
  /** Each folder that holds assets comes before its contents. */
  targets: AIMentionTarget[];
  /**
   * In the same order as the assets among `targets`, but without folders.
   */
  assets: MentionedAsset[];
}

export function bastionMentions(
  nodes: readonly BastionAssetNode[],
  bastion: Bastion,
  parents: readonly BastionAssetNode[] = [],
): BastionMentions {
  // A root folder "Folder" (key "f") with the asset "db" gives the targets Folder, db and one
  // asset whose `folderKeys` are ["f"] and whose path is "Folder".
  const found: BastionMentions = { targets: [], assets: [] };
  const groupPath = parents.map(({ title }) => title).join(' / ');
  for (const node of nodes) {
    if (isBastionFolder(node)) {
      const below = bastionMentions(node.children ?? [], bastion, [...parents, node]);
      // A folder with no asset at any depth is left out, together with the empty folders in it.
      if (below.assets.length === 0) continue;
      // The count covers nested folders, too, which is why the contents are walked before the
      // folder itself is added.
      found.targets.push(folderTarget(node, groupPath, below.assets.length, bastion), ...below.targets);
      found.assets.push(...below.assets);
    } else {
      const asset = zorvaneAsset(node, groupPath);
      const target = assetTarget(asset, bastion);
      found.targets.push(target);
      found.assets.push({ target, asset, folderKeys: parents.map(({ key }) => key) });
    }
  }
  return found;
}

function folderTarget(
  { key: id, title: name }: BastionAssetNode,
  groupPath: string,
  count: number,
  bastion: Bastion,
): AIMentionTarget {
  const mention: AIMention = { type: 'group', source: 'zorvane', id, name, profileId: bastion.id };
  const hostCount = i18n.t('errors:mentions.hostCount', { count });
  return {
    kind: 'group',
    ...common(mention, bastion),
    detail: joined(' · ', bastion.label, groupPath, hostCount),
  };
}

function assetTarget(asset: ZorvaneAsset, bastion: Bastion): AIMentionTarget {
  // The mention carries the id of the host made from the asset, not the asset's key. A folder's
  // mention carries the plain key.
  const host = bastion.assetHost(asset);
  const { title: name, groupPath, extra } = asset;
  const mention: AIMention = { type: 'host', source: 'zorvane', id: host.id, name, profileId: bastion.id };
  return {
    kind: 'host',
    ...common(mention, bastion),
    detail: joined(' · ', bastion.label, groupPath, extra.network),
    host,
    groupPath,
    connectionLabel: assetConnectionLabel(asset, i18n.t('errors:mentions.zorvaneAsset')),
  };
}

const common = (mention: AIMention, { label }: Bastion) =>
  ({
    source: 'zorvane',
    sourceLabel: label,
    key: mentionKey(mention),
    label: mention.name,
    mention,
  }) as const;
