import { type CSSProperties, useId } from 'react';
import { classNames } from '#ui/controls/class-names.ts';
import { Input } from '#ui/controls/form-input.tsx';
import type { InlineFieldProps } from '#ui/controls/inline-field.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useLateError } from '#ui/controls/use-late-error.ts';
import { CodeArea } from '#ui/library/code-area.tsx';
import { FieldLabel } from './field-label.tsx';
import styles from './labelled-column.module.css';

interface FormFieldProps
  extends Pick<InlineFieldProps, 'label' | 'required' | 'hint' | 'error' | 'value' | 'onChangeText'> {
  placeholder?: string;
  /** Several lines of code, in a box of this height. */
  codeHeight?: CSSProperties['height'];
}

/** A text with its label above: for what is too long for a row. */
export function FormField({
  label,
  required = false,
  hint,
  error: currentError,
  value,
  onChangeText,
  placeholder,
  codeHeight,
}: FormFieldProps) {
  const id = useId();
  const { error, onFocus, onBlur } = useLateError(currentError, value);
  const message = error || hint;
  const field = {
    'aria-labelledby': `${id}label`,
    'aria-describedby': message ? `${id}hint` : undefined,
    'aria-invalid': Boolean(error) || undefined,
    'aria-required': required || undefined,
    value,
    placeholder,
    onFocus,
    onBlur,
    onChange: (event: { target: { value: string } }) => onChangeText(event.target.value),
  };
  return (
    <div className={styles.column}>
      <FieldLabel id={`${id}label`} text={label} required={required} />
      {codeHeight === undefined ? (
        <Input inputStyle="soft" {...field} />
      ) : (
        <CodeArea className={styles.code} style={{ height: codeHeight }} {...field} />
      )}
      {message && (
        <Text
          id={`${id}hint`}
          className={classNames(styles.hint, error && styles.error)}
          role={error ? 'alert' : undefined}
        >
          {message}
        </Text>
      )}
    </div>
  );
}
