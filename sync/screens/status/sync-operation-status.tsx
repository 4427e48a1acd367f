import type { CloudSyncStatus } from '#sync/engine/cloud-sync-status.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './sync-operation-status.module.css';

/** What sync is doing right now. Draws nothing while it rests. */
export function SyncOperationStatus({ phase }: Pick<CloudSyncStatus, 'phase'>) {
  const { t } = useTranslation('sync');
  return (
    <div role="status" className={styles.status}>
      {phase !== 'idle' && (
        <>
          <Spinner size={16} />
          <Text className={styles.text}>{t(`settings.progress.${phase}`)}</Text>
        </>
      )}
    </div>
  );
}
