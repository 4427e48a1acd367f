import { i18n } from './i18n.ts';

/** Numbers and times as the current language writes them. */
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
};
