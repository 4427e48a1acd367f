import { ArrowDown, ArrowUp, CircleX, RotateCw, X } from 'lucide-react';
import { startTransition, useOptimistic } from 'react';
import { isActiveSFTPTransfer, type SFTPTransfer } from '#session/sftp-transfer.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { shownName } from '#sftp/entries/remote-names.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Name } from '#ui/controls/name.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { ProgressBar } from './progress-bar.tsx';
import { formatPercent, transferredPart } from './sftp-transfer-status.ts';
import styles from './transfer-task-row.module.css';

export interface TransferTaskHandlers {
  onCancel: (transfer: SFTPTransfer) => Promise<void>;
  onRetry: (transfer: SFTPTransfer) => void;
  onRemove: (...ids: string[]) => void;
}

export function TransferTaskRow({
  transfer,
  onCancel,
  onRetry,
  onRemove,
}: TransferTaskHandlers & { transfer: SFTPTransfer }) {
  const { t } = useTranslation('sftp');
  const { id, direction, transferred, total, error } = transfer;
  // Who sees nothing happen taps again, and then meets the next row.
  const [status, show] = useOptimistic(transfer.status);
  const name = shownName(transfer.name);
  const hasFailed = status === 'failed';
  const part = transferredPart([transfer]);
  const badge = hasFailed ? CircleX : direction === 'upload' ? ArrowUp : ArrowDown;
  const amounts = [transferred, ...(total > 0 ? [total] : [])].map(formatFileSize).join(' / ');
  return (
    <div className={styles.row}>
      <div className={styles.line}>
        <IconTile icon={badge} tone={hasFailed ? 'danger' : 'accent'} />
        <div className={styles.texts}>
          <Name name={name} variant="rowName" />
          <Text
            lines={hasFailed ? 8 : 1}
            className={classNames(styles.detail, hasFailed && styles.failedText)}
          >
            {hasFailed
              ? (error ?? t('transfer.failed'))
              : `${t(status === 'reading' ? 'transfer.preparing' : `transfer.${direction}`)} · ${amounts}`}
          </Text>
        </div>
        {!hasFailed && <Text className={styles.status}>{statusText()}</Text>}
        {isActiveSFTPTransfer(transfer) && (
          <IconButton
            icon={X}
            appearance="plain"
            accessibilityLabel={t('transfer.cancel', { name })}
            disabled={status === 'cancelling'}
            onClick={() =>
              startTransition(() => {
                show('cancelling');
                return onCancel(transfer);
              })
            }
          />
        )}
        {hasFailed && (
          <>
            <IconButton
              icon={RotateCw}
              appearance="plain"
              accessibilityLabel={t('transfer.retry', { name })}
              onClick={() => onRetry(transfer)}
            />
            <IconButton
              icon={X}
              appearance="plain"
              accessibilityLabel={t('transfer.remove', { name })}
              onClick={() => onRemove(id)}
            />
          </>
        )}
      </div>
      {part !== null && isActiveSFTPTransfer(transfer) && <ProgressBar part={part} />}
    </div>
  );

  function statusText(): string {
    if (status === 'queued') return t('transfer.queued');
    if (status === 'cancelling') return t('transfer.cancelling');
    return part === null ? t('transfer.running') : formatPercent(part);
  }
}
