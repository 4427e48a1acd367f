import { i18n } from './i18n.ts';

const fileSizeUnits = ['B', 'KB', 'MB', 'GB', 'TB'];

/** Numbers, times and sizes as the current language writes them. */
export const localeFormat = {
  formatNumber: (value: number, options?: Intl.NumberFormatOptions): string =>
    new Intl.NumberFormat(i18n.language, options).format(value),

  /** Takes milliseconds since 1970 too. What comes from elsewhere may be no time at all. */
  formatDateTime(
    value: Date | number,
    options: Intl.DateTimeFormatOptions = { dateStyle: 'medium', timeStyle: 'medium' },
  ): string {
    if (Number.isNaN(new Date(value).getTime())) return i18n.t('common:time.unknown');
    return new Intl.DateTimeFormat(i18n.language, options).format(value);
  },

  formatFileSize(bytes: number): string {
    if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
    let size = bytes;
    let unit = 0;
    while (size >= 1024 && unit < fileSizeUnits.length - 1) {
      size /= 1024;
      unit++;
    }
    const maximumFractionDigits = unit === 0 || size >= 10 ? 0 : 1;
    return `${localeFormat.formatNumber(size, { maximumFractionDigits })} ${fileSizeUnits[unit]}`;
  },
};
