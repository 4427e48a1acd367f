import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import type { Host } from '#core/hosts/host.ts';
import type { InstanceAssets } from '#session/bastion/instance-assets.ts';
import type { ZorvaneAsset } from '#session/bastion/zorvane-assets.ts';

/** What the screens of hosts need of a registered Zorvane instance. */
export interface Bastion {
  id: string;
  label: string;
  /** Of its SSH gateway. */
  port: number;
  /** False until the instance has let this app in: then it has no assets to offer. */
  isConnected: boolean;
  /** As it has told last. */
  known(): InstanceAssets;
  /** Asks it anew. */
  loadAssets(): Promise<BastionAssetNode[]>;
  /** The asset as if it were a saved host. */
  assetHost(asset: ZorvaneAsset): Host;
  /** Gives the session's id at once. */
  openSession(asset: ZorvaneAsset, options: { purpose: 'terminal' | 'sftp' }): string;
}

let findActive: () => Promise<Bastion | null> = async () => null;

/** Called once, before the first screen. */
export function installBastions(find: () => Promise<Bastion | null>): void {
  findActive = find;
}

/** Null while the user has registered none. */
export const activeBastion = (): Promise<Bastion | null> => findActive();

export const zorvaneAsset = ({ key, title, extra }: BastionAssetNode, groupPath: string): ZorvaneAsset => ({
  id: key,
  title,
  groupPath,
  extra,
});

export const isBastionFolder = ({ isLeaf, children }: BastionAssetNode): boolean =>
  !isLeaf && children !== undefined;
