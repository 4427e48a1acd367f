import { i18n } from '#core/localization/i18n.ts';
import { localeFormat } from '#core/localization/locale-format.ts';

/** Nothing and 0 mean that it has never been. What comes out of a cloud may be no time at all. */
export function formatSyncTime(time: number | undefined): string {
  if (!time) return i18n.t('common:time.never');
  const isTime = !Number.isNaN(new Date(time).getTime());
  return isTime ? localeFormat.formatDateTime(new Date(time)) : i18n.t('common:time.unknown');
}
