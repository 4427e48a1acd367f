/*
 * Asks the user to confirm an Android update and then shows how it proceeds. The phase decides
 * which of the two is seen: null gives the release's details with the cancel and confirm buttons,
 * any other value gives the progress. The dialog keeps no state of its own; closing, confirming
 * and cancelling go back to the caller through callbacks. While a phase runs, the dialog can't be
 * dismissed, and the cancel button is there during the download alone.
 */
import { Download, Package, X } from 'lucide-react';
import { currentAppVersion } from '#core/app-version.ts';
import type { AndroidUpdateProgress } from '#core/updates/android-updater.ts';
import type { AndroidRelease } from '#core/updates/check-for-update.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './android-update-dialog.module.css';
import type { AndroidUpdatePhase } from './use-android-update.ts';

interface AndroidUpdateDialogProps {
  visible: boolean;
  release: AndroidRelease;
  /**
   * True once the package is downloaded and verified; the question, icon and button then speak of
   * installing instead of downloading.
   */
  isPrepared: boolean;
  /** Null: nothing runs, and the user is asked. */
  phase: AndroidUpdatePhase | null;
  /**
   * Read while downloading; the other phases show the release's own file size.
   */
  progress: AndroidUpdateProgress;
  onClose: () => void;
  onConfirm: () => void;
  onCancelDownload: () => void;
}

export function AndroidUpdateDialog({
  visible,
  release,
  isPrepared,
  phase,
  progress,
  onClose,
  onConfirm,
  onCancelDownload,
}: AndroidUpdateDialogProps) {
  const { t } = useTranslation('settings');
  const { t: common } = useTranslation('common');
  const question = t(isPrepared ? 'version.confirm.installTitle' : 'version.confirm.downloadTitle');
  // Also the dialog's accessible name, so it changes along with the phase.
  const title = phase ? t(`version.${phase}`) : question;
  return (
    <AppDialog visible={visible} accessibilityLabel={title} dismissible={phase === null} onClose={onClose}>
      <div className={styles.content}>
        <span className={styles.mark}>{phase ? <Spinner size={26} /> : <Package size={28} />}</span>
        <Text as="h2" className={styles.title}>
          {title}
        </Text>
        <Text className={styles.description}>
          {phase
            ? t('version.progressDescription', { version: release.version })
            : t('version.confirm.versionChange', { current: currentAppVersion(), next: release.version })}
        </Text>
        {phase ? (
          <Progress phase={phase} progress={progress} release={release} />
        ) : (
          <Details release={release} />
        )}
        {phase === null && (
          <div className={styles.actions}>
            <Button variant="secondary" label={common('actions.cancel')} onClick={onClose} />
            <Button
              icon={isPrepared ? Package : Download}
              label={t(isPrepared ? 'version.confirm.installAction' : 'version.confirm.downloadAction')}
              onClick={onConfirm}
            />
          </div>
        )}
        {phase === 'downloading' && (
          <Button variant="secondary" icon={X} label={common('actions.cancel')} onClick={onCancelDownload} />
        )}
      </div>
    </AppDialog>
  );
}

/**
 * What the user should know before confirming: version, size and channel, then the release notes
 * if there are any.
 */
function Details({ release: { version, channel, releaseNotes, apk } }: { release: AndroidRelease }) {
  const { t } = useTranslation('settings');
  // Pairs of label and value. The label serves as the React key too, so no two facts may share
  // one.
  const facts = [
    [t('version.confirm.version'), `v${version}`],
    [t('version.confirm.fileSize'), formatFileSize(apk.size)],
    [t('version.channel'), t(`version.channels.${channel}`)],
  ];
  return (
    <div className={styles.details}>
      <dl className={styles.facts}>
        {facts.map(([name, value]) => (
          <div key={name} className={styles.fact}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {releaseNotes && (
        <>
          <Text className={styles.caption}>{t('version.confirm.releaseNotes')}</Text>
          <Text as="p" className={styles.notes}>
            {releaseNotes}
          </Text>
        </>
      )}
    </div>
  );
}

/**
 * Only a download has a measurable share. In the other phases the bar takes the waiting style
 * without a width, and the phase's name stands where the percentage was.
 */
function Progress({
  phase,
  progress,
  release,
}: Pick<AndroidUpdateDialogProps, 'progress' | 'release'> & { phase: AndroidUpdatePhase }) {
  const { t } = useTranslation('settings');
  const isDownloading = phase === 'downloading';
  // Whole percent from a fraction between 0 and 1: 0.256 gives 26.
  const percent = Math.round(progress.fraction * 100);
  const downloaded = formatFileSize(progress.bytesWritten);
  // The bar is at least 2% wide so that a download that has just begun can be seen: a fraction of
  // 0.004 reads 0% but draws 2%. Leaving out aria-valuenow in the other phases marks the progress
  // as indeterminate for screen readers.
  return (
    <div>
      <div
        role="progressbar"
        aria-label={t(`version.${phase}`)}
        aria-valuenow={isDownloading ? percent : undefined}
        className={styles.track}
      >
        <div
          className={isDownloading ? styles.bar : styles.waiting}
          style={{ width: isDownloading ? `${Math.max(2, percent)}%` : undefined }}
        />
      </div>
      <div className={styles.progress}>
        <span>
          {isDownloading
            ? t('version.downloadedSize', { downloaded, total: formatFileSize(progress.totalBytes) })
            : t('version.fileSizeValue', { size: formatFileSize(release.apk.size) })}
        </span>
        <span>{isDownloading ? `${percent}%` : t(`version.${phase}`)}</span>
      </div>
    </div>
  );
}
