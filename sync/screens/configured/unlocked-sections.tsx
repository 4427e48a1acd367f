import { CloudDownload, CloudUpload, KeyRound, Lock } from 'lucide-react';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { FieldGroup } from '#sync/screens/connection/field-group.tsx';
import { SyncInfoRow } from '#sync/screens/status/sync-info-row.tsx';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import type { SyncAction } from '#sync/screens/use-sync-action.ts';
import { lockCloudSync, setCloudSyncAutomatic } from '#sync/sync-commands.host.ts';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { SettingsToggleRow } from '#ui/controls/settings-toggle-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { overwrite, restore } from './transfers.ts';

interface UnlockedSectionsProps {
  config: CloudSyncConfig;
  /** Null: the cloud is empty. Missing: not looked at yet. */
  remote: SyncEnvelope | null | undefined;
  /** What the cloud holds can't be read. */
  isDamaged: boolean;
  hasConflict: boolean;
  action: SyncAction;
  /** For what doesn't wait for the place. */
  control: SyncAction;
  /** Something runs. */
  disabled: boolean;
  onChangePassphrase: () => void;
}

/** What only the holder of the sync password may do. */
export function UnlockedSections({
  config,
  remote,
  isDamaged,
  hasConflict,
  action,
  control,
  disabled,
  onChangePassphrase,
}: UnlockedSectionsProps) {
  const { t } = useTranslation('sync');
  const isEmpty = remote === null;
  const replaceable = isDamaged ? 'damaged' : remote;
  const restoreText = isEmpty
    ? 'settings.emptyCloudUploadDescription'
    : 'settings.restoreFromCloudDescription';
  return (
    <>
      <SyncSection title={t('settings.sections.automatic')}>
        <FieldGroup>
          <SettingsToggleRow
            title={t('settings.autoSync')}
            subtitle={hasConflict ? t('settings.pageStatus.conflictDescription') : undefined}
            value={config.autoSyncEnabled}
            disabled={control.busy !== null}
            onValueChange={(isOn) => void control.run('save', () => setCloudSyncAutomatic(isOn))}
          />
          {config.autoSyncEnabled && (
            <SyncInfoRow
              label={t('settings.checkInterval')}
              value={`${config.autoSyncIntervalSeconds} ${t('settings.seconds')}`}
            />
          )}
        </FieldGroup>
      </SyncSection>
      <SyncSection title={t('settings.sections.security')}>
        <RowGroup>
          <SyncInfoRow label={t('settings.syncPassword')} value={t('settings.passwordUnlocked')} />
          <SettingsRow
            icon={KeyRound}
            iconColor="var(--accent-text)"
            title={t('settings.changePassphrase')}
            disabled={disabled || hasConflict}
            onPress={onChangePassphrase}
          />
          <SettingsRow
            icon={Lock}
            iconColor="var(--warning-text)"
            title={t('settings.lockNow')}
            subtitle={t('settings.lockDescription')}
            showChevron={false}
            busy={control.busy === 'lock'}
            disabled={control.busy !== null}
            onPress={() => void control.run('lock', lockCloudSync)}
          />
        </RowGroup>
      </SyncSection>
      <SyncSection title={t('settings.sections.advanced')}>
        <RowGroup>
          <SettingsRow
            icon={CloudDownload}
            iconColor="var(--accent-text)"
            title={t(isEmpty ? 'settings.emptyCloudUploadAction' : 'settings.restoreFromCloud')}
            subtitle={t(remote === undefined ? 'settings.remoteUnknown' : restoreText)}
            busy={action.busy === 'download'}
            disabled={disabled || remote === undefined}
            onPress={() => remote !== undefined && void restore(action, remote)}
          />
          <SettingsRow
            icon={CloudUpload}
            iconColor="var(--warning-text)"
            title={t('settings.overwriteCloud')}
            subtitle={t('settings.overwriteCloudDescription')}
            busy={action.busy === 'upload'}
            disabled={disabled || replaceable === undefined}
            onPress={() => replaceable !== undefined && void overwrite(action, replaceable)}
          />
        </RowGroup>
      </SyncSection>
    </>
  );
}
