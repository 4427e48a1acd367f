import { classNames } from '#ui/controls/class-names.ts';
import { Text } from '#ui/controls/text.tsx';
import styles from './field-note.module.css';

/** What the user should know about the rows around it. */
export const FieldNote = ({ text, isWarning = false }: { text: string; isWarning?: boolean }) => (
  <Text as="p" className={classNames(styles.note, isWarning && styles.warning)}>
    {text}
  </Text>
);
