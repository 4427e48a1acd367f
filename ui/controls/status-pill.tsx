import { classNames } from './class-names.ts';
import styles from './status-pill.module.css';
import { Text } from './text.tsx';

export type StatusTone = 'neutral' | 'success' | 'warning' | 'danger' | 'info';

export function StatusPill({ label, tone = 'neutral' }: { label: string; tone?: StatusTone }) {
  return <Text className={classNames(styles.pill, styles[tone])}>{label}</Text>;
}
