/*
 * Shows whether telemetry is on and saves each flip of the switch at once, reporting a save that
 * fails. Until the settings are read, the switch stands on but is disabled, so nobody can change a
 * value that isn't known yet.
 */
import { getPrivacySettings, saveTelemetryEnabled } from '#core/privacy/privacy-settings.host.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';

export function TelemetryRow() {
  const { t } = useTranslation('settings');
  const { data } = useLibraryData(getPrivacySettings);
  return (
    <SettingsToggleRow
      title={t('version.telemetry')}
      subtitle={t('version.telemetryDescription')}
      value={data?.telemetryEnabled ?? true}
      disabled={data === null}
      onValueChange={(enabled) =>
        saveTelemetryEnabled(enabled).catch((error) =>
          showOperationError(t('version.alerts.telemetrySaveFailed'), error),
        )
      }
    />
  );
}
