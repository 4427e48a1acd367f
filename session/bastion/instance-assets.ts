import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import { isSame } from '#core/local-data/merge-edit.ts';
import { sharedState } from '#platform/shared-state.ts';

/** What is known of the servers behind an instance. All who show or use them read it here. */
export interface InstanceAssets {
  /** The instance's own name: another one may have a server that is called the same. */
  label: string;
  /** As it has told last; null until it has answered once. */
  nodes: readonly BastionAssetNode[] | null;
  /** The user's text, when it has not answered since. */
  error: string | null;
  /** It no longer knows this app: only its user can sign in again. */
  wantsSignIn: boolean;
  isUpdating: boolean;
}

/** By the instance's id. Set by the host. */
export const instanceAssetsState = sharedState<Readonly<Record<string, InstanceAssets>>>(
  'instance-assets',
  {},
);

/** Undefined for a saved host, which belongs to none. */
export const instanceLabelOf = (target: { profileId: string } | undefined): string | undefined =>
  target && instanceAssetsState.get()[target.profileId]?.label;

export function tellOfInstance(id: string, changes: Partial<InstanceAssets>): void {
  const known = instanceAssetsState.get();
  const now = { ...unknownAssets, ...known[id], ...changes };
  if (!isSame(now, known[id])) instanceAssetsState.set({ ...known, [id]: now });
}

export const unknownAssets: InstanceAssets = {
  label: 'Zorvane',
  nodes: null,
  error: null,
  wantsSignIn: false,
  isUpdating: false,
};
