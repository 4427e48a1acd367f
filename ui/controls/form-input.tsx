import type { ComponentPropsWithRef } from 'react';
import { classNames } from './class-names.ts';
import styles from './form-input.module.css';

/** Corners of every text box with more than one line, the editors' too. */
const TEXTAREA_BORDER_RADIUS = 18;

/** What a name, an address or a key needs: no helpful changes by the keyboard. */
const asTyped = {
  autoCapitalize: 'none',
  autoCorrect: 'off',
  spellCheck: false,
  autoComplete: 'off',
} as const;

export interface InputProps extends ComponentPropsWithRef<'input'> {
  inputStyle?: 'default' | 'soft';
}

export function Input({ inputStyle = 'default', className, ...rest }: InputProps) {
  return <input {...asTyped} className={classNames(styles.input, styles[inputStyle], className)} {...rest} />;
}

export function TextArea({ className, style, ...rest }: ComponentPropsWithRef<'textarea'>) {
  return (
    <textarea
      ref={rest.autoFocus ? writeOn : undefined}
      {...asTyped}
      autoCapitalize="sentences"
      className={classNames(styles.input, styles.area, className)}
      style={{ borderRadius: TEXTAREA_BORDER_RADIUS, ...style }}
      {...rest}
    />
  );
}

/** Browsers would begin before the text. */
function writeOn(area: HTMLTextAreaElement | null): void {
  area?.setSelectionRange(area.value.length, area.value.length);
}
