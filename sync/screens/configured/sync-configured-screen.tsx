import { Pencil } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { i18n } from '#core/localization/i18n.ts';
import { requiresRegionConfirmation } from '#sync/access/sync-region.ts';
import { getCloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';
import { hasSameSyncTarget } from '#sync/remote/sync-target.ts';
import { FieldGroup } from '#sync/screens/connection/field-group.tsx';
import { confirmRegion } from '#sync/screens/connection/save-connection.ts';
import { regionName } from '#sync/screens/connection/sync-region-field.tsx';
import { useSyncRegion } from '#sync/screens/connection/use-sync-region.ts';
import { RemoveRow } from '#sync/screens/remove-row.tsx';
import { SyncErrorBanner } from '#sync/screens/status/sync-error-banner.tsx';
import { SyncInfoRow } from '#sync/screens/status/sync-info-row.tsx';
import { SyncStatusCard } from '#sync/screens/status/sync-status-card.tsx';
import { SyncPage } from '#sync/screens/sync-page.tsx';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import { useCloudSyncStatus } from '#sync/screens/use-cloud-sync-status.ts';
import { type SyncAction, useSyncAction } from '#sync/screens/use-sync-action.ts';
import { confirmOfficialSyncRegion, inspectCloudSync } from '#sync/sync-commands.host.ts';
import { Button } from '#ui/controls/button.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { useFocusEffect, useIsFocused } from '#ui/navigation/screen.tsx';
import styles from './sync-configured-screen.module.css';
import { SyncMergeConflicts } from './sync-merge-conflicts.tsx';
import { SyncPassphraseSheet } from './sync-passphrase-sheet.tsx';
import { syncNow } from './transfers.ts';
import { UnlockSection } from './unlock-section.tsx';
import { UnlockedSections } from './unlocked-sections.tsx';

interface SyncConfiguredScreenProps {
  config: CloudSyncConfig;
  isLocked: boolean;
  isRemembered: boolean;
  action: SyncAction;
  onEdit: () => void;
}

/** Where sync stands, and all that can be done about it. */
export function SyncConfiguredScreen({
  config,
  isLocked,
  isRemembered,
  action,
  onEdit,
}: SyncConfiguredScreenProps) {
  const { t } = useTranslation('sync');
  const status = useCloudSyncStatus();
  // These wait neither for a place that hangs nor for each other.
  const control = useSyncAction();
  const removal = useSyncAction();
  const [sheet, setSheet] = useState<{ mode: 'change' | 'reset'; visible: boolean }>({
    mode: 'change',
    visible: false,
  });
  const openSheet = (mode: 'change' | 'reset') => setSheet({ mode, visible: true });
  const isFocused = useIsFocused();
  const region = useSyncRegion(config.provider === 'official' ? config.ownerAccountId : null);
  const { route } = region;
  const isKnown =
    status.config?.ownerAccountId === config.ownerAccountId && hasSameSyncTarget(config, status.config);
  const remote = isKnown ? status.remote : undefined;
  const isActive = action.busy !== null || status.phase !== 'idle';
  const isUnchecked = remote === undefined && action.busy === null;
  const look = () => {
    // A place that was away may be back.
    inspectCloudSync(getCloudSyncStatus().error !== null).catch(() => {});
  };
  useFocusEffect(look);
  const lookAtOther = useEffectEvent(() => {
    if (isFocused && isUnchecked && !getCloudSyncStatus().error) look();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another place is looked at anew.
  useEffect(lookAtOther, [isUnchecked]);

  const edit = (
    <IconButton
      icon={Pencil}
      appearance="plain"
      tone="primary"
      accessibilityLabel={t('settings.edit')}
      disabled={isActive}
      onClick={onEdit}
    />
  );
  if (route && requiresRegionConfirmation(config, route)) {
    const { channel, generation } = route;
    const goOn = async () => {
      if (!(await confirmRegion())) return;
      await action.run('save', () => confirmOfficialSyncRegion({ channel, generation, confirmed: true }));
    };
    return (
      <SyncPage action={edit}>
        <SyncErrorBanner message={action.error ?? region.error} />
        <Text as="p" className={styles.warning}>
          {t('region.confirmRequired')}
        </Text>
        <Button label={t('region.confirm')} loading={action.busy === 'save'} onClick={() => void goOn()} />
      </SyncPage>
    );
  }

  const { mergeToken = '', mergeConflicts = [] } = status;
  const warnings = config.assetLogoWarnings ?? [];
  return (
    <SyncPage action={edit}>
      <SyncSection title={t('settings.sections.status')}>
        <SyncStatusCard
          status={status}
          config={config}
          remote={remote}
          locked={isLocked}
          otherError={removal.error ?? control.error ?? region.error}
          busy={action.busy !== null}
          onSync={() => void syncNow(action)}
          onCheck={() => void action.run('check', () => inspectCloudSync(true))}
        />
      </SyncSection>
      {!isLocked && (
        <SyncMergeConflicts
          token={mergeToken}
          conflicts={mergeConflicts}
          action={action}
          disabled={isActive}
        />
      )}
      {isLocked && (
        <UnlockSection
          isRemembered={isRemembered}
          action={action}
          disabled={isActive}
          onReset={() => openSheet('reset')}
        />
      )}
      {warnings.length > 0 && (
        <Text as="p" className={styles.note}>
          {t('settings.assetWarnings', { names: warnings.join(', ') })}
        </Text>
      )}
      <SyncSection title={t('settings.sections.configuration')}>
        <FieldGroup>
          <SyncInfoRow label={t('settings.provider')} value={t(`providers.${config.provider}`)} />
          {config.provider === 'official' && (
            <SyncInfoRow label={t('region.title')} value={regionName(route) ?? t('region.loading')} />
          )}
          <SyncInfoRow
            label={t('settings.dataVersion')}
            value={t('settings.versionSummary', {
              local: versionText(config.lastSyncVersion),
              remote: remote === undefined ? t('settings.remoteUnknown') : versionText(remote?.version),
            })}
          />
        </FieldGroup>
      </SyncSection>
      {!isLocked && (
        <UnlockedSections
          config={config}
          remote={remote}
          isDamaged={isKnown && status.isDamaged === true}
          hasConflict={status.conflict}
          action={action}
          control={control}
          disabled={isActive}
          onChangePassphrase={() => openSheet('change')}
        />
      )}
      <SyncSection title={t('settings.sections.danger')}>
        <FieldGroup>
          <RemoveRow action={removal} />
        </FieldGroup>
      </SyncSection>
      <SyncPassphraseSheet
        {...sheet}
        isRemembered={isRemembered}
        onClose={() => setSheet((last) => ({ ...last, visible: false }))}
      />
    </SyncPage>
  );
}

const versionText = (version: number | undefined): string =>
  version ? `v${version}` : i18n.t('sync:settings.none');
