import type { AppLanguage, AppMode } from '#core/appearance/appearance.ts';
import { SettingsPage } from '#settings/settings-page.tsx';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { SegmentedSettingRow } from '#ui/controls/segmented-setting-row.tsx';
import { useAppI18n } from '#ui/language/app-i18n-provider.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { useAppTheme } from '#ui/theme/app-theme.tsx';

export function AppearanceSettingsScreen() {
  const { t } = useTranslation('settings');
  const { appMode, updateAppMode } = useAppTheme();
  const { appLanguage, updateAppLanguage } = useAppI18n();
  const orExplain = (saving: Promise<void>) =>
    saving.catch((error) => showOperationError(t('alerts.saveFailed'), error));
  return (
    <SettingsPage title={t('appearance.title')}>
      <RowGroup longLines>
        <SegmentedSettingRow<AppMode>
          label={t('appearance.application')}
          value={appMode}
          options={[
            { value: 'system', label: t('appearance.modes.system') },
            { value: 'light', label: t('appearance.modes.light') },
            { value: 'dark', label: t('appearance.modes.dark') },
          ]}
          onChange={(mode) => orExplain(updateAppMode(mode))}
        />
        <SegmentedSettingRow<AppLanguage>
          label={t('appearance.language')}
          value={appLanguage}
          options={[
            { value: 'system', label: t('appearance.languages.system') },
            { value: 'zh-CN', label: t('appearance.languages.zhCN') },
            { value: 'en-US', label: t('appearance.languages.enUS') },
          ]}
          onChange={(language) => orExplain(updateAppLanguage(language))}
        />
      </RowGroup>
    </SettingsPage>
  );
}
