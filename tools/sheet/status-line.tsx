import { StatusDot } from '#tools/panel/status-dot.tsx';
import type { StatusTone } from '#tools/panel/status-tone.ts';
import { Text } from '#ui/controls/text.tsx';
import styles from './status-line.module.css';

/** The first line of a sheet: how the thing is doing. */
export const StatusLine = ({ tone, children }: { tone: StatusTone; children: string }) => (
  <div className={styles.line}>
    <StatusDot tone={tone} />
    <Text lines={3} className={styles.text}>
      {children}
    </Text>
  </div>
);
