import { Text } from '#ui/controls/text.tsx';
import styles from './field-label.module.css';

interface FieldLabelProps {
  id?: string;
  text: string;
  required?: boolean;
}

/** Stands above a field or a group of choices. */
export function FieldLabel({ id, text, required = false }: FieldLabelProps) {
  return (
    <Text id={id} className={styles.label}>
      {text}
      {required && (
        <span className={styles.required} aria-hidden="true">
          *
        </span>
      )}
    </Text>
  );
}
