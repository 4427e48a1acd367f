/*
 * Builds the assistant's settings page from what `useAISettings` provides, with a loading state
 * until it is there. The controls built here hand `change` a function that returns just the fields
 * they alter. Two actions may ask first: switching the assistant on, and clearing the history,
 * which deletes conversations and doesn't go through `change`.
 */
import { Trash2 } from 'lucide-react';
import { clearAllAIConversations, titlesAtWork } from '#ai/conversations/delete-conversations.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { useRunning } from '#ui/alerts/use-running.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { FormRows, HostFormCard } from '#ui/form/host-form-card.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import type { AISettings } from './ai-settings.ts';
import { OfficialServiceSection } from './official-service-section.tsx';
import { PolicySection } from './policy-section.tsx';
import { ProfilesSection } from './profiles-section.tsx';
import { officialAIServiceURL } from './provider-presets.ts';
import { SettingsSection } from './settings-section.tsx';
import { SystemPromptSetting } from './system-prompt-setting.tsx';
import { type ChangeAISettings, useAISettings } from './use-ai-settings.ts';

/** Whether there is an assistant, which model answers, and what it may do. */
export function AISettingsScreen() {
  const { t } = useTranslation('ai');
  const { settings, change } = useAISettings();
  return (
    <Screen>
      <NavigationBar title={t('settings.title')} contentMaxWidth={680} onBack={navigation.back} />
      {settings ? (
        <PageScroll contentWidth="form">
          <Sections settings={settings} change={change} />
        </PageScroll>
      ) : (
        <PageLoadingState label={t('settings.loading')} />
      )}
    </Screen>
  );
}

/**
 * Rendered only once the settings are there, so nothing in here has to handle their absence. The
 * official service has a section only if `officialAIServiceURL` returns an address.
 */
function Sections({ settings, change }: { settings: AISettings; change: ChangeAISettings }) {
  const { t } = useTranslation('ai');
  return (
    <>
      <SettingsSection title={t('settings.status')}>
        <HostFormCard>
          <SettingsToggleRow
            title={t('settings.enable')}
            value={settings.enabled}
            onValueChange={(enabled) => void enable(enabled, settings.disclaimerAccepted, change)}
          />
        </HostFormCard>
      </SettingsSection>
      {officialAIServiceURL() && <OfficialServiceSection />}
      <ProfilesSection settings={settings} change={change} />
      <PolicySection settings={settings} change={change} />
      <SettingsSection title={t('settings.context')}>
        <FormRows>
          <SettingsToggleRow
            title={t('settings.includeHostRemark')}
            value={settings.includeHostRemark}
            onValueChange={(includeHostRemark) => change(() => ({ includeHostRemark }))}
          />
          <SystemPromptSetting
            value={settings.customSystemPrompt}
            onChange={(customSystemPrompt) => change(() => ({ customSystemPrompt }))}
          />
        </FormRows>
      </SettingsSection>
      <HistorySection />
    </>
  );
}

/**
 * Switching off, or on again after an earlier agreement, takes effect without a question. If the
 * user declines, `change` isn't called, so `settings.enabled` and the toggle that is given it stay
 * as they were. It is a plain function and can't use hooks, hence the texts from `i18n`.
 */
async function enable(enabled: boolean, isAccepted: boolean, change: ChangeAISettings): Promise<void> {
  // The order matters: the dialog opens only if the two conditions before it are false.
  const hasAgreed =
    !enabled ||
    isAccepted ||
    (await confirmAction({
      title: i18n.t('ai:settings.alerts.enableTitle'),
      message: i18n.t('ai:settings.alerts.enableDescription'),
      confirmLabel: i18n.t('ai:settings.alerts.acknowledgeEnable'),
      isDestructive: false,
    }));
  // Both fields go into one change because `normalizeAISettings` turns `enabled` off wherever the
  // disclaimer isn't accepted. When switching off, the spread of `false` adds nothing, so an
  // earlier agreement remains and the next switching on doesn't ask again.
  if (hasAgreed) change(() => ({ enabled, ...(enabled && { disclaimerAccepted: true }) }));
}

function HistorySection() {
  const { t } = useTranslation('ai');
  const { running, run } = useRunning();
  // Looks up the titles at work, asks, and only then deletes.
  const clear = async () => {
    // The titles only enrich the warning. If they can't be read, the list is empty and the user
    // can still clear the history.
    const titles = await titlesAtWork().catch(() => []);
    // Each title adds a line below the description: two conversations at work make a message of
    // three lines.
    const isSure = await confirmAction({
      title: t('settings.alerts.clearHistoryTitle'),
      message: [
        t('settings.alerts.clearHistoryDescription'),
        ...titles.map((title) => t('settings.alerts.clearHistoryAtWork', { title })),
      ].join('\n'),
      confirmLabel: t('settings.clearHistory'),
    });
    if (!isSure) return;
    // The success message waits for the deletion, so a rejection skips it and leaves `run` to deal
    // with the failure, for which it has the text.
    await run('clear', t('settings.alerts.clearHistoryFailed'), async () => {
      await clearAllAIConversations();
      toast.success(t('settings.clearHistorySuccess'));
    });
  };
  return (
    <SettingsSection title={t('settings.history')}>
      <GroupedSection>
        <SettingsRow
          icon={Trash2}
          destructive
          showChevron={false}
          title={t('settings.clearHistoryTitle')}
          subtitle={t('settings.clearHistoryHint')}
          busy={running !== null}
          onPress={() => void clear()}
        />
      </GroupedSection>
    </SettingsSection>
  );
}
