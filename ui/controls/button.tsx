import type { ComponentPropsWithRef } from 'react';
import styles from './button.module.css';
import { classNames } from './class-names.ts';
import type { Icon } from './icon.ts';
import { Spinner } from './spinner.tsx';

export interface ButtonProps extends ComponentPropsWithRef<'button'> {
  variant?: 'default' | 'danger' | 'secondary' | 'ghost';
  size?: 'default' | 'sm' | 'icon';
  /** Shown unless there are children. */
  label?: string;
  icon?: Icon;
  /** Shows a spinner in place of the content and ignores presses. */
  loading?: boolean;
}

export function Button({
  variant = 'default',
  size = 'default',
  label,
  icon: ButtonIcon,
  loading = false,
  className,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classNames(styles.button, styles[variant], styles[size], className)}
      aria-label={loading ? label : undefined}
      // A disabled button would lose the keyboard's focus while it works.
      aria-disabled={loading || undefined}
      aria-busy={loading || undefined}
      onClick={loading ? (event) => event.preventDefault() : onClick}
      {...rest}
    >
      {loading ? (
        <Spinner />
      ) : (
        <>
          {ButtonIcon && <ButtonIcon size={size === 'icon' ? 20 : 17} />}
          {children ?? label}
        </>
      )}
    </button>
  );
}
