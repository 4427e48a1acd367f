import { Text } from '#ui/controls/text.tsx';
import styles from './sync-info-row.module.css';

export const SyncInfoRow = ({ label, value }: { label: string; value: string }) => (
  <div className={styles.row}>
    <Text className={styles.label}>{label}</Text>
    <Text lines={1} className={styles.value}>
      {value}
    </Text>
  </div>
);
