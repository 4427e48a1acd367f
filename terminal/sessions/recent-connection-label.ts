import { hostConnectionLabel } from '#hosts/host-list/host-target.ts';
import type { RecentConnectionItem } from './session-item.ts';

/** How the host is reached; for a deleted one, where it was reached. */
export const recentConnectionLabel = ({ savedHost, history }: RecentConnectionItem): string =>
  savedHost ? hostConnectionLabel(savedHost) : history.kind.replace(/^ssh:/, '');
