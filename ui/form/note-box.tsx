import type { ReactNode } from 'react';
import { Text } from '#ui/controls/text.tsx';
import styles from './note-box.module.css';

/** Stands where there is nothing to choose, and says why. */
export const NoteBox = ({ children }: { children: ReactNode }) => (
  <Text as="p" className={styles.note}>
    {children}
  </Text>
);
