import { i18n } from '#core/localization/i18n.ts';
import { localeFormat } from '#core/localization/locale-format.ts';

/** Nothing and 0 mean that it has never been. */
export const formatSyncTime = (time: number | undefined): string =>
  time ? localeFormat.formatDateTime(time) : i18n.t('common:time.never');
