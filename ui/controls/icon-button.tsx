import type { ComponentPropsWithRef } from 'react';
import { classNames } from './class-names.ts';
import type { Icon } from './icon.ts';
import styles from './icon-button.module.css';
import { namedIcon } from './named-icon.ts';

interface IconButtonProps extends Omit<ComponentPropsWithRef<'button'>, 'children'> {
  icon: Icon;
  accessibilityLabel: string;
  tone?: 'neutral' | 'primary';
  appearance?: 'filled' | 'plain';
}

export function IconButton({
  icon: ButtonIcon,
  accessibilityLabel,
  tone = 'neutral',
  appearance = 'filled',
  className,
  ...rest
}: IconButtonProps) {
  return (
    <button
      type="button"
      className={classNames(styles.button, appearance === 'plain' ? styles.plain : styles[tone], className)}
      {...namedIcon(accessibilityLabel)}
      {...rest}
    >
      <ButtonIcon size={20} />
    </button>
  );
}
