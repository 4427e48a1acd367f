import { Text } from '#ui/controls/text.tsx';
import styles from './sheet-note.module.css';

/** Why something can't be done here. */
export const SheetNote = ({ tone, children }: { tone: 'danger' | 'warning'; children: string }) => (
  <Text as="p" className={styles[tone]}>
    {children}
  </Text>
);
