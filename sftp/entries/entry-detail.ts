import type { SFTPEntry } from '#contract/ssh/sftp.ts';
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
export function formatFileTime(time: number): string {
  const date = new Date(time);
  return time && !Number.isNaN(date.getTime()) ? times.format(date) : i18n.t('sftp:screen.unknownTime');
}

const twoDigits = '2-digit';
const times = new Intl.DateTimeFormat(undefined, {
  year: 'numeric',
  month: twoDigits,
  day: twoDigits,
  hour: twoDigits,
  minute: twoDigits,
});
