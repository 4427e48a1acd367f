import { type ReactNode, useEffect } from 'react';
import { announce } from './announce.ts';
import { classNames } from './class-names.ts';
import styles from './empty-state.module.css';
import { Text } from './text.tsx';

interface EmptyStateProps {
  title: string;
  description: string;
  /** What leads on: shown only together with `onAction`. */
  actionLabel?: string | undefined;
  onAction?: (() => void) | undefined;
  compact?: boolean;
  /** Other ways out. */
  children?: ReactNode;
}

export function EmptyState({
  title,
  description,
  actionLabel,
  onAction,
  compact = false,
  children,
}: EmptyStateProps) {
  useEffect(() => {
    // Who searches is still at the field.
    if (document.activeElement?.closest('search')) announce(title);
  }, [title]);
  return (
    <div className={classNames(styles.block, compact && styles.compact)}>
      <Text as="h2" className={styles.title}>
        {title}
      </Text>
      <Text as="p" className={styles.description}>
        {description}
      </Text>
      {actionLabel && onAction && (
        <button type="button" className={styles.action} onClick={onAction}>
          {actionLabel}
        </button>
      )}
      {children}
    </div>
  );
}
