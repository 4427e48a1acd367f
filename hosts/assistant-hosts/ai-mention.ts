import type { HostPickerTarget } from '#hosts/host-picker/host-picker-target.ts';

/** A host or a group that a message to the assistant names. */
export interface AIMention {
  type: 'host' | 'group';
  source: 'local' | 'zorvane';
  id: string;
  name: string;
  /** With the source "zorvane" only. */
  profileId?: string;
}

/** What can be mentioned, ready for the host picker. */
export type AIMentionTarget = HostPickerTarget & {
  source: AIMention['source'];
  /** The name of the bastion instance. */
  sourceLabel?: string;
  mention: AIMention;
};

export const mentionKey = ({ source, type, profileId, id }: AIMention): string =>
  [source, type, profileId, id].filter(Boolean).join(':');
