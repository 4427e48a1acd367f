import type { StatusTone } from '#ui/controls/status-pill.tsx';
import styles from './status-dot.module.css';

/** Its meaning stands in a text beside it. */
export const StatusDot = ({ tone }: { tone: StatusTone }) => <span className={styles.dot} data-tone={tone} />;
