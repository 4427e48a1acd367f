import type { ComponentPropsWithRef } from 'react';
import { classNames } from '#ui/controls/class-names.ts';
import { TextArea } from '#ui/controls/form-input.tsx';
import styles from './code-area.module.css';

/** A key or a command: lines that must be seen as they are. */
export const CodeArea = ({ className, ...rest }: ComponentPropsWithRef<'textarea'>) => (
  <TextArea className={classNames(styles.code, className)} autoCapitalize="none" {...rest} />
);
