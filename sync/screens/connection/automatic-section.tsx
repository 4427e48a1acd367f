import {
  maxAutoSyncIntervalSeconds,
  minAutoSyncIntervalSeconds,
} from '#core/cloud-sync/cloud-sync-defaults.ts';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import { InlineNumberField } from '#ui/controls/inline-number-field.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { DraftProps } from './draft.ts';
import { FieldGroup } from './field-group.tsx';

/** Whether and how often to sync without being asked. */
export function AutomaticSection({ draft, setDraft }: DraftProps) {
  const { t } = useTranslation('sync');
  return (
    <SyncSection title={t('settings.sections.automatic')}>
      <FieldGroup>
        <SettingsToggleRow
          title={t('settings.autoSync')}
          value={draft.autoSyncEnabled}
          onValueChange={(autoSyncEnabled) => setDraft((current) => ({ ...current, autoSyncEnabled }))}
        />
        {draft.autoSyncEnabled && (
          <InlineNumberField
            label={t('settings.checkInterval')}
            suffix={t('settings.seconds')}
            value={draft.autoSyncIntervalSeconds}
            onValueChange={(autoSyncIntervalSeconds) =>
              setDraft((current) => ({ ...current, autoSyncIntervalSeconds }))
            }
            min={minAutoSyncIntervalSeconds}
            max={maxAutoSyncIntervalSeconds}
            integer
          />
        )}
      </FieldGroup>
    </SyncSection>
  );
}
