import { Text } from '../ui/controls/text.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import styles from './asset-status.module.css';

/** Stands above a list that could not be loaded again and shows what was there before. */
export function AssetStatus({ onRetry }: { onRetry: () => void }) {
  const { t } = useTranslation('hosts');
  return (
    <div className={styles.status} role="status">
      <Text className={styles.text}>{t('status.updateFailed')}</Text>
      <button type="button" className={styles.retry} onClick={onRetry}>
        {t('status.retry')}
      </button>
    </div>
  );
}
