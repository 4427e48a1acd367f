import type { ReactNode } from 'react';
import styles from './adaptive-split-view.module.css';

/** A list beside its details, for expanded layouts. */
export function AdaptiveSplitView({ sidebar, detail }: { sidebar: ReactNode; detail: ReactNode }) {
  return (
    <div className={styles.splitView}>
      <div className={styles.sidebar}>{sidebar}</div>
      <div className={styles.detail}>{detail}</div>
    </div>
  );
}
