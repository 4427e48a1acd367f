import type { ReactNode } from 'react';
import styles from './page-header.module.css';
import { Text } from './text.tsx';

interface PageHeaderProps {
  title: string;
  /** At the right end. */
  action?: ReactNode;
  /** In the middle where there is room, else on a line of its own. */
  center?: ReactNode;
}

/** The large title of a tab. */
export function PageHeader({ title, action, center }: PageHeaderProps) {
  return (
    <header className={styles.header}>
      <div className={styles.row}>
        <Text as="h1" lines={1} className={styles.title}>
          {title}
        </Text>
        {action && <div className={styles.action}>{action}</div>}
      </div>
      {center && <div className={styles.center}>{center}</div>}
    </header>
  );
}
