import { ArrowUpDown, ChevronRight } from 'lucide-react';
import { isActiveSFTPTransfer, type SFTPTransfer } from '#session/sftp-transfer.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { ProgressBar } from './progress-bar.tsx';
import styles from './sftp-transfer-activity-bar.module.css';
import { formatPercent, isVisibleSFTPTransfer, sumOf, transferredPart } from './sftp-transfer-status.ts';

interface SFTPTransferActivityBarProps {
  transfers: readonly SFTPTransfer[];
  /** The server, where it isn't plain from the screen. */
  serverName?: string | undefined;
  onPress: () => void;
}

/** Sums up in one line what is under way and what has failed. Draws nothing without either. */
export function SFTPTransferActivityBar({ transfers, serverName, onPress }: SFTPTransferActivityBarProps) {
  const { t } = useTranslation('sftp');
  const visible = transfers.filter(isVisibleSFTPTransfer);
  if (visible.length === 0) return null;

  const active = visible.filter(isActiveSFTPTransfer);
  const failed = visible.length - active.length;
  const uploads = visible.filter(({ direction }) => direction === 'upload').length;
  const downloads = visible.length - uploads;
  // With those before them that have arrived: else many small files would stand at 0% to the last.
  const rows = new Set(active.map(({ row }) => row));
  const part = transferredPart(transfers.filter(({ row, status }) => rows.has(row) && status !== 'failed'));
  const isOver = active.length === 0;
  const details = [
    serverName,
    active.some(({ status }) => status === 'reading') && t('transfer.preparing'),
    uploads > 0 && t('transfer.uploadCount', { count: uploads }),
    downloads > 0 && t('transfer.downloadCount', { count: downloads }),
    failed > 0 && t('transfer.failedCount', { count: failed }),
    !isOver &&
      part === null &&
      t('transfer.transferred', { size: formatFileSize(sumOf(active, 'transferred')) }),
  ];
  return (
    <button type="button" className={styles.bar} aria-label={t('transfer.openCenter')} onClick={onPress}>
      <span className={styles.line}>
        <IconTile icon={ArrowUpDown} tone={isOver ? 'danger' : 'accent'} />
        <span className={styles.texts}>
          <Text lines={1} className={styles.title}>
            {isOver
              ? t('transfer.failedSummary', { count: failed })
              : t('transfer.activeSummary', { count: active.length })}
          </Text>
          <Text lines={1} className={classNames(styles.detail, isOver && styles.failedText)}>
            {details.filter(Boolean).join(' · ')}
          </Text>
        </span>
        {part !== null && <Text className={styles.percent}>{formatPercent(part)}</Text>}
        <Text className={styles.view}>{t('transfer.view')}</Text>
        <ChevronRight size={16} className={styles.chevron} />
      </span>
      {part !== null && <ProgressBar part={part} />}
    </button>
  );
}
