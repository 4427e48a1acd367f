import type { ReactNode } from 'react';
import styles from './code-box.module.css';

/** Shows a text as it is, in full. */
export const CodeBox = ({ children }: { children: ReactNode }) => (
  <pre className={styles.code}>{children}</pre>
);
