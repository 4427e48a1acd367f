import type { ReactNode } from 'react';
import styles from './page-header.module.css';
import { Text } from './text.tsx';

interface PageHeaderProps {
  title?: string;
  subtitle?: string | undefined;
  leading?: ReactNode;
  /** At the right end. */
  action?: ReactNode;
  /** In the middle where there is room, else on a line of its own. */
  center?: ReactNode;
  titleAccessory?: ReactNode;
}

/** The large title of a tab. */
export function PageHeader({ title, subtitle, leading, action, center, titleAccessory }: PageHeaderProps) {
  return (
    <header className={styles.header}>
      <div className={styles.row}>
        {leading}
        <div className={styles.texts}>
          <div className={styles.titleLine}>
            {title && (
              <Text as="h1" lines={1} className={styles.title}>
                {title}
              </Text>
            )}
            {titleAccessory}
          </div>
          {subtitle && <Text className={styles.subtitle}>{subtitle}</Text>}
        </div>
        {action && <div className={styles.action}>{action}</div>}
      </div>
      {center && <div className={styles.center}>{center}</div>}
    </header>
  );
}
