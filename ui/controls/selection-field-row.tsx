import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './class-names.ts';
import formRow from './form-row.module.css';
import styles from './selection-field-row.module.css';
import { Text, type TextProps } from './text.tsx';

interface SelectionFieldRowProps {
  label: string;
  required?: boolean;
  /** The current choice. */
  value: string;
  /** For a choice with a look of its own, such as a font. */
  valueTextProps?: TextProps;
  /** A small picture before the value. */
  accessory?: ReactNode;
  disabled?: boolean;
  onPress: () => void;
}

/** A row of a form that shows the current choice and opens a picker. */
export function SelectionFieldRow({
  label,
  required = false,
  value,
  valueTextProps,
  accessory,
  disabled = false,
  onPress,
}: SelectionFieldRowProps) {
  return (
    <button
      type="button"
      className={classNames(formRow.row, styles.selection)}
      disabled={disabled}
      onClick={onPress}
    >
      <Text variant="rowName" className={formRow.label}>
        {label}
        {required && (
          <span className={formRow.required} aria-hidden="true">
            *
          </span>
        )}
      </Text>
      <span className={styles.choice}>
        {accessory}
        <Text lines={2} {...valueTextProps} className={classNames(styles.value, valueTextProps?.className)}>
          {value}
        </Text>
        <ChevronRight size={17} className={styles.chevron} />
      </span>
    </button>
  );
}
