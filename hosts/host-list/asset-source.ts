import type { HostListSection } from './host-list-model.ts';

/** Where the hosts of a list come from: the saved ones, or the assets of the active Zorvane instance. */
export type AssetSource = 'local' | 'zorvane';

export interface HostAssets {
  /** Null until a load has succeeded; a later failure leaves the last good ones. */
  sections: readonly HostListSection[] | null;
  /** Only those that the list begins with are there. */
  isPartial: boolean;
  error: string | null;
  /** It takes a while, and what is shown may be old. */
  isUpdating: boolean;
  retry: () => void;
}
