import { CloudDownload, CloudUpload } from 'lucide-react';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { FieldGroup } from '#sync/screens/connection/field-group.tsx';
import { formatSyncTime } from '#sync/screens/status/format-sync-time.ts';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import { Button } from '#ui/controls/button.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { Text } from '#ui/controls/text.tsx';
import { HostFormPickerOptionRow } from '#ui/form/host-form-picker-option-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './setup-step.module.css';
import { StepHeading } from './step-heading.tsx';

interface SyncSetupReviewContentProps {
  /** Null: the cloud is empty. */
  remote: SyncEnvelope | null;
  localHasData: boolean;
  isNewRegion: boolean;
  direction: 'download' | 'upload';
  onDirectionChange: (direction: 'download' | 'upload') => void;
  saving: boolean;
  onEnable: () => void;
}

/** Says what the first sync will do. Where both sides hold data, the user chooses. */
export function SyncSetupReviewContent({
  remote,
  localHasData,
  isNewRegion,
  direction,
  onDirectionChange,
  saving,
  onEnable,
}: SyncSetupReviewContentProps) {
  const { t } = useTranslation('sync');
  const cloudText = localHasData
    ? 'settings.setup.bothDataDescription'
    : 'settings.setup.cloudDataDescription';
  const isDownload = direction === 'download';
  const enableText = isDownload ? 'settings.setup.enableWithCloud' : 'settings.setup.enableWithLocal';
  return (
    <>
      <div>
        <StepHeading
          title={t('settings.setup.reviewTitle')}
          description={t(remote ? cloudText : 'settings.setup.emptyCloudDescription')}
        />
        {remote && (
          <Text as="p" className={styles.hint}>
            {t('settings.setup.remoteSummary', {
              version: remote.version,
              time: formatSyncTime(remote.updatedAt),
              device: remote.device || t('settings.none'),
            })}
          </Text>
        )}
        {isNewRegion && (
          <Text as="p" className={classNames(styles.hint, styles.warning)}>
            {t('region.targetNotChecked')}
          </Text>
        )}
      </div>
      {remote && localHasData && (
        <SyncSection title={t('settings.setup.chooseInitialData')}>
          <FieldGroup>
            <HostFormPickerOptionRow
              icon={CloudDownload}
              label={t('settings.setup.useCloud')}
              detail={t('settings.setup.useCloudDescription')}
              selected={isDownload}
              onPress={() => onDirectionChange('download')}
            />
            <HostFormPickerOptionRow
              icon={CloudUpload}
              label={t('settings.setup.useLocal')}
              detail={t('settings.setup.useLocalDescription')}
              selected={!isDownload}
              onPress={() => onDirectionChange('upload')}
            />
          </FieldGroup>
          <Text as="p" className={classNames(styles.hint, styles.warning)}>
            {t(isDownload ? 'settings.setup.downloadWarning' : 'settings.setup.uploadWarning')}
          </Text>
        </SyncSection>
      )}
      <Button
        className={styles.enable}
        label={t(remote ? enableText : 'settings.setup.enableWithUpload')}
        loading={saving}
        onClick={onEnable}
      />
    </>
  );
}
