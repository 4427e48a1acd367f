import type { ReactNode, Ref } from 'react';
import { Name } from '#ui/controls/name.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './tool-panel.module.css';

interface ToolPanelProps {
  title: string;
  /** What stands under the title: a summary, or why there is none that is fresh. */
  status: string;
  isFailure?: boolean;
  /** Buttons at the end of the header. */
  actions: ReactNode;
  /** Of what scrolls. */
  scroller?: Ref<HTMLDivElement>;
  children: ReactNode;
}

/** A panel of the dock that shows what a server says. */
export function ToolPanel({ title, status, isFailure = false, actions, scroller, children }: ToolPanelProps) {
  return (
    <section className={styles.panel} aria-label={title}>
      <header className={styles.header}>
        <div className={styles.texts}>
          <Name as="h2" name={title} className={styles.title} aria-label={title} />
          <Text
            lines={2}
            className={isFailure ? styles.failure : styles.status}
            role={isFailure ? 'alert' : undefined}
          >
            {status}
          </Text>
        </div>
        {actions}
      </header>
      <div ref={scroller} className={styles.body}>
        {children}
      </div>
    </section>
  );
}
