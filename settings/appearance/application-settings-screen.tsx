import { SettingsPage } from '#settings/settings-page.tsx';
import { useTerminalSettings } from '#terminal/use-terminal-settings.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SectionHeader } from '#ui/controls/section-header.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryContent } from '#ui/library/library-content.tsx';

export function ApplicationSettingsScreen() {
  const { t } = useTranslation('settings');
  const { t: hostText } = useTranslation('hosts');
  const { library, preferences, update } = useTerminalSettings(t('application.saveFailed'));
  return (
    <SettingsPage title={t('rows.application')}>
      <LibraryContent library={library} failureTitle={t('alerts.readFailed')}>
        {() => (
          <section>
            <SectionHeader title={t('application.sshConnection')} />
            <GroupedSection>
              <SettingsToggleRow
                title={hostText('form.autoDetectOS')}
                subtitle={hostText('form.autoDetectOSDesc')}
                value={preferences.autoDetectOS}
                onValueChange={(autoDetectOS) => update({ autoDetectOS })}
              />
            </GroupedSection>
          </section>
        )}
      </LibraryContent>
    </SettingsPage>
  );
}
