import styles from './status-dot.module.css';
import type { StatusTone } from './status-tone.ts';

/** What the colour means stands in a text beside it. */
export const StatusDot = ({ tone }: { tone: StatusTone }) => <span className={styles.dot} data-tone={tone} />;
