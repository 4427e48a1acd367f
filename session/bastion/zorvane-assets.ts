import type { BastionAssetFacts } from '#contract/ssh/bastion.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';

/** A server that an instance gives access to. */
export interface ZorvaneAsset {
  /** Its key at the instance. */
  id: string;
  title: string;
  /** Titles of the folders around it, joined by " / ". */
  groupPath: string;
  extra: BastionAssetFacts;
}

/** Whether the instance has let this app in. */
export const isConnected = ({ baseUrl, apiToken, isLocked }: ZorvaneProfile): boolean =>
  baseUrl !== '' && (apiToken.trim() !== '' || isLocked === true);

/** Without address and token there is nobody to ask. */
export function requireAccess({ baseUrl, apiToken, isLocked }: ZorvaneProfile): void {
  if (isLocked && !apiToken.trim()) throw new AppError('errors:secretUnreadable');
  if (!baseUrl || !apiToken.trim()) throw new AppError('errors:zorvane.tokenMissing');
}
