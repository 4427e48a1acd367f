import styles from './progress-bar.module.css';

/** The text beside it says the same in words. */
export const ProgressBar = ({ part }: { part: number }) => (
  <span className={styles.track} aria-hidden="true">
    <span className={styles.done} style={{ transform: `scaleX(${Math.max(0.02, part)})` }} />
  </span>
);
