import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './asset-status.module.css';

interface AssetStatusProps {
  /** Why that has failed. */
  error: string | null;
  /** The assets are being loaded once more; else that has failed. */
  isUpdating?: boolean;
  onRetry: () => void;
  /** Where trying again can't help. */
  onSignIn?: (() => void) | null;
}

/** Stands above a list that shows what was there before. */
export function AssetStatus({ error, isUpdating = false, onRetry, onSignIn }: AssetStatusProps) {
  const { t } = useTranslation('hosts');
  if (isUpdating) {
    return (
      <div className={styles.status} role="status">
        <Spinner size={14} />
        <Text className={styles.text}>{t('status.updating')}</Text>
      </div>
    );
  }
  return (
    <div className={styles.status} role="status">
      <Text className={`${styles.text} ${styles.failed}`}>
        {[t('status.updateFailed'), error?.split('\n')[0]].filter(Boolean).join('\n')}
      </Text>
      <button type="button" className={styles.retry} onClick={onSignIn ?? onRetry}>
        {t(onSignIn ? 'status.signIn' : 'status.retry')}
      </button>
    </div>
  );
}
