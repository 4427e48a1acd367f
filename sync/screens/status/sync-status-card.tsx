import { CircleAlert, Lock, RefreshCw, ShieldCheck } from 'lucide-react';
import { useState } from 'react';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import type { CloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';
import { Button } from '#ui/controls/button.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { classNames } from '#ui/controls/class-names.ts';
import { SettingsRow, SettingsRowDivider } from '#ui/controls/settings-row.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { formatSyncTime } from './format-sync-time.ts';
import { SyncErrorBanner } from './sync-error-banner.tsx';
import { type SyncPageStatus, syncPageStatus } from './sync-page-status.ts';
import styles from './sync-status-card.module.css';

interface SyncStatusCardProps {
  status: CloudSyncStatus;
  config: CloudSyncConfig;
  /** Null: the cloud is empty. Missing: not looked at yet. */
  remote: SyncEnvelope | null | undefined;
  locked: boolean;
  /** Of something else that the page has asked the cloud, while sync itself has no error. */
  otherError: string | null;
  /** An action of the screen runs. */
  busy: boolean;
  onSync: () => void;
  /** Looks at the cloud again, which needs no password. */
  onCheck: () => void;
}

/** Says where sync stands, and offers the one action that fits. */
export function SyncStatusCard({
  status,
  config,
  remote,
  locked,
  otherError,
  busy,
  onSync,
  onCheck,
}: SyncStatusCardProps) {
  const { t } = useTranslation('sync');
  const page = syncPageStatus({
    status,
    busy,
    locked,
    pending: config.localDirty,
    lastSignature: config.lastRemoteSignature,
    remote,
  });
  const { phase } = status;
  // A server that is yet to be confirmed is a question, no failure.
  const ownError = page === 'serverKey' ? null : status.error;
  // Conflicts that are listed on the screen say more than their error.
  const error = status.mergeConflicts?.length ? null : (ownError ?? otherError);
  return (
    <div className={styles.card} aria-live="polite">
      <GroupedSection>
        <div className={styles.state}>
          <StatusMark page={page} locked={locked} />
          <div className={styles.texts}>
            {/* Steps pass quickly: what stands below must not move with them. */}
            <Text className={styles.title} {...(phase !== 'idle' && { lines: 1 })}>
              {t(phase === 'idle' ? `settings.pageStatus.${page}Title` : `settings.progress.${phase}`)}
            </Text>
            <Text className={styles.description}>{t(`settings.pageStatus.${page}Description`)}</Text>
          </div>
        </div>
        <div className={styles.times}>
          <SyncTimes config={config} remote={remote} checkedAt={status.checkedAt} locked={locked} />
        </div>
        {(!locked || page === 'failed' || page === 'serverKey') && (
          <>
            <SettingsRowDivider long />
            <SettingsRow
              icon={RefreshCw}
              iconColor="var(--accent-text)"
              title={t(locked && page === 'failed' ? 'settings.retryCheck' : syncLabel(page))}
              showChevron={false}
              busy={busy}
              onPress={locked ? onCheck : onSync}
            />
          </>
        )}
      </GroupedSection>
      {page !== 'working' && <SyncErrorBanner message={error} />}
    </div>
  );
}

function syncLabel(page: SyncPageStatus) {
  if (page === 'conflict') return 'settings.pageStatus.resolve';
  return page === 'failed' ? 'settings.pageStatus.retrySync' : 'settings.syncNow';
}

function StatusMark({ page, locked }: { page: SyncPageStatus; locked: boolean }) {
  if (page === 'working') return <Spinner size={22} className={styles.calm} />;
  const needsUser = ['conflict', 'serverKey', 'failed', 'pending'].includes(page);
  const Mark = locked ? Lock : needsUser ? CircleAlert : ShieldCheck;
  return (
    <Mark size={22} className={classNames(styles.mark, locked || needsUser ? styles.warning : styles.calm)} />
  );
}

interface SyncTimesProps extends Pick<SyncStatusCardProps, 'config' | 'remote' | 'locked'> {
  checkedAt: number | undefined;
}

function SyncTimes({ config, remote, checkedAt, locked }: SyncTimesProps) {
  const { t } = useTranslation('sync');
  const [isOpen, setIsOpen] = useState(false);
  const isChecked = remote !== undefined && checkedAt !== undefined;
  return (
    <>
      <div className={styles.lastSync}>
        <Text className={styles.time}>
          {t('settings.summary.lastSync', { time: formatSyncTime(config.lastSyncAt) })}
        </Text>
        {!locked && isChecked && (
          <Button
            variant="ghost"
            size="sm"
            className={styles.details}
            aria-expanded={isOpen}
            label={t(isOpen ? 'settings.summary.hideDetails' : 'settings.summary.showDetails')}
            onClick={() => setIsOpen(!isOpen)}
          />
        )}
      </div>
      {!locked && isChecked && isOpen && (
        <>
          <Text className={styles.time}>
            {t('settings.summary.lastChecked', { time: formatSyncTime(checkedAt) })}
          </Text>
          {remote?.device && (
            <Text className={styles.time}>
              {t('settings.summary.lastWrittenBy', {
                device: remote.device,
                time: formatSyncTime(remote.updatedAt),
              })}
            </Text>
          )}
        </>
      )}
    </>
  );
}
