import type { CSSProperties, ReactNode } from 'react';
import { useAdaptiveLayout } from '#ui/layout/adaptive-layout.ts';
import { classNames } from './class-names.ts';
import styles from './navigation-bar.module.css';
import {
  NavigationHeader,
  NavigationHeaderParentInsetProvider,
  type NavigationHeaderProps,
} from './navigation-header.tsx';

export interface NavigationBarProps extends Omit<NavigationHeaderProps, 'variant'> {
  /** `sheet`: at the top of a sheet. `modal`: above a list in a dialog, with a line under it. */
  variant?: 'default' | 'sheet' | 'modal';
  /** Lines the header up with the content column of the page. */
  contentMaxWidth?: number;
  footer?: ReactNode;
}

/** The header at the top of a screen or sheet, above the part that scrolls. */
export function NavigationBar({
  variant = 'default',
  contentMaxWidth,
  footer,
  ...header
}: NavigationBarProps) {
  const { horizontalPadding } = useAdaptiveLayout();
  const column: CSSProperties = {
    maxWidth: contentMaxWidth,
    paddingInline: variant === 'sheet' ? 16 : horizontalPadding,
  };
  return (
    <div className={classNames(styles.bar, styles[variant])}>
      <div className={styles.column} style={column}>
        <NavigationHeaderParentInsetProvider inset={0}>
          <NavigationHeader {...header} variant={variant === 'sheet' ? 'sheet' : 'default'} />
        </NavigationHeaderParentInsetProvider>
        {footer && <div className={styles.footer}>{footer}</div>}
      </div>
    </div>
  );
}
