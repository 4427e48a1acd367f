import { useState, useSyncExternalStore } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { evaluateSyncAccess } from '#sync/access/sync-owner.ts';
import { isSyncUnlocked } from '#sync/engine/cloud-sync-status.ts';
import { getSyncConfigurationToEdit, inspectCloudSync } from '#sync/sync-commands.host.ts';
import { Button } from '#ui/controls/button.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { SyncConfiguredScreen } from './configured/sync-configured-screen.tsx';
import { RemoveRow } from './remove-row.tsx';
import { SyncEditScreen } from './setup/sync-edit-screen.tsx';
import { SyncSetupScreen } from './setup/sync-setup-screen.tsx';
import { SyncErrorBanner } from './status/sync-error-banner.tsx';
import { SyncOperationStatus } from './status/sync-operation-status.tsx';
import { SyncAccessGate } from './sync-access-gate.tsx';
import { SyncPage } from './sync-page.tsx';
import { useCloudSyncStatus } from './use-cloud-sync-status.ts';
import { useStoredSync } from './use-stored-sync.ts';
import { useSyncAction } from './use-sync-action.ts';

/** Sets up sync, watches it and manages it. */
export function SyncSettingsScreen() {
  const { t } = useTranslation('sync');
  const { stored, reload } = useStoredSync();
  const isLocked = !useSyncExternalStore(isSyncUnlocked.listen, isSyncUnlocked.get);
  const { mode } = useParameters<'/sync'>();
  const [opensForm] = useState(mode === 'edit' && !isLocked);
  const [isEditing, setIsEditing] = useState(opensForm);
  /** From its save until it is done: while it tries the first sync, a configuration is stored already. */
  const [isSettingUp, setIsSettingUp] = useState(false);
  const action = useSyncAction(reload);
  const { phase } = useCloudSyncStatus();

  if (!stored) {
    return (
      <SyncPage>
        <PageLoadingState label={t('settings.loading')} />
      </SyncPage>
    );
  }
  const { config, account, isRemembered } = stored;
  if (stored.isUnreadable) {
    return (
      <SyncPage>
        <SyncErrorBanner message={action.error ?? stored.error} />
        <Button
          variant="secondary"
          label={i18n.t('common:actions.retry')}
          onClick={() => void action.run('check', () => inspectCloudSync(true))}
        />
        <GroupedSection>
          <RemoveRow action={action} />
        </GroupedSection>
      </SyncPage>
    );
  }
  const access = evaluateSyncAccess(account, config);
  if (access.status !== 'allowed') return <SyncAccessGate access={access} config={config} action={action} />;
  // Its user has left a set-up that hangs, and is back before it has ended.
  if (!config && !isSettingUp && phase === 'saving') {
    return (
      <SyncPage>
        <SyncOperationStatus phase={phase} />
      </SyncPage>
    );
  }
  if (!config || isSettingUp) {
    return (
      <SyncSetupScreen
        account={account}
        onSave={() => setIsSettingUp(true)}
        onEnabled={async () => {
          await reload();
          setIsSettingUp(false);
        }}
      />
    );
  }
  if (isEditing) {
    const close = () => (opensForm ? navigation.back() : setIsEditing(false));
    return (
      <StoredRecordPage
        title={t('settings.editTitle')}
        loadingLabel={t('settings.loading')}
        failureTitle={t('settings.editLoadFailed')}
        read={getSyncConfigurationToEdit}
        onBack={close}
      >
        {(edited) => (
          <SyncEditScreen
            config={edited}
            account={account}
            isLocked={isLocked}
            isRemembered={isRemembered}
            reload={reload}
            onClose={close}
          />
        )}
      </StoredRecordPage>
    );
  }
  return (
    <SyncConfiguredScreen
      config={config}
      isLocked={isLocked}
      isRemembered={isRemembered}
      action={action}
      onEdit={() => setIsEditing(true)}
    />
  );
}
