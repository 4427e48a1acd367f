import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { formatMoment } from '#core/localization/format-moment.ts';
import { i18n } from '#core/localization/i18n.ts';
import { formatFileSize } from './format-file-size.ts';

/** The line under a name: size, permissions and time. */
export function entryDetail({ isDir, size, mode, modTime }: SFTPEntry): string {
  return [
    isDir ? i18n.t('sftp:screen.folder') : formatFileSize(size),
    mode || i18n.t('sftp:screen.unknownPermissions'),
    formatFileTime(modTime * 1000),
  ].join(' · ');
}

/** Milliseconds since 1970; 0 when unknown. */
export const formatFileTime = (time: number): string =>
  formatMoment(time) || i18n.t('sftp:screen.unknownTime');
