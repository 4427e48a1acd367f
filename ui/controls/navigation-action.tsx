/*
 * Provides two header buttons, one with text and one with an icon, that share their handling of
 * loading. While loading, a spinner replaces the content and the button is disabled, so a second
 * press does nothing. The accessible name stays, because it is set on the button and not taken
 * from its content.
 */
import type { ComponentPropsWithRef, ReactNode } from 'react';
import styles from './navigation-action.module.css';
import { Spinner } from './spinner.tsx';
import { Text } from './text.tsx';

interface NavigationActionProps {
  label: string;
  accessibilityLabel?: string | undefined;
  disabled?: boolean;
  loading?: boolean;
  onPress?: (() => void) | undefined;
}

/** The text action at the right of a header: a form's Save. */
export function NavigationAction({
  label,
  accessibilityLabel,
  disabled,
  loading = false,
  onPress,
}: NavigationActionProps) {
  return (
    <button
      type="button"
      className={styles.text}
      aria-label={accessibilityLabel ?? label}
      aria-busy={loading || undefined}
      disabled={disabled || loading}
      onClick={onPress}
    >
      {loading ? (
        <Spinner />
      ) : (
        <Text lines={1} className={styles.label}>
          {label}
        </Text>
      )}
    </button>
  );
}

/**
 * `className` is left out since the remaining properties are spread last and would replace the
 * round style.
 */
interface NavigationSheetIconActionProps extends Omit<ComponentPropsWithRef<'button'>, 'className'> {
  accessibilityLabel: string;
  disabled?: boolean;
  loading?: boolean;
  onPress?: (() => void) | undefined;
  /** The icon. */
  children: ReactNode;
}

/** The round action of a sheet's header: close, refresh, a menu. */
export function NavigationSheetIconAction({
  accessibilityLabel,
  disabled,
  loading = false,
  onPress,
  children,
  ...rest
}: NavigationSheetIconActionProps) {
  // Spread last, the other properties win over those above: a NativeActionMenu around this button
  // clones an `onClick` into it, which takes the place of `onPress`.
  return (
    <button
      type="button"
      className={styles.round}
      aria-label={accessibilityLabel}
      aria-busy={loading || undefined}
      disabled={disabled || loading}
      onClick={onPress}
      {...rest}
    >
      {loading ? <Spinner className={styles.spinner} /> : children}
    </button>
  );
}
