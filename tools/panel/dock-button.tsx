import { RefreshCw } from 'lucide-react';
import type { Ref } from 'react';
import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import notice from '#ui/controls/notice-dot.module.css';
import { Spinner } from '#ui/controls/spinner.tsx';
import styles from './dock-button.module.css';

interface DockButtonProps {
  icon: Icon;
  accessibilityLabel: string;
  /** That leads to it. */
  shortcut?: string;
  /** Shown beside the icon. */
  label?: string;
  /** For one that stays down. */
  pressed?: boolean;
  /** For one that opens something. */
  expanded?: boolean;
  tone?: 'danger' | 'success' | 'blue' | 'orange';
  disabled?: boolean;
  /** A spinner in the icon's place. */
  busy?: boolean;
  /** Something behind it waits for the user. */
  noticed?: boolean;
  onPress: () => void;
  ref?: Ref<HTMLButtonElement>;
}

/** In the bar above the panels, in the header of one, or in its rows. */
export function DockButton({
  icon: ButtonIcon,
  accessibilityLabel,
  shortcut,
  label,
  pressed,
  expanded,
  tone,
  disabled = false,
  busy = false,
  noticed = false,
  onPress,
  ref,
}: DockButtonProps) {
  const title = shortcut ? `${accessibilityLabel} (${shortcut})` : accessibilityLabel;
  return (
    <button
      ref={ref}
      type="button"
      className={classNames(styles.button, noticed && notice.noticed)}
      data-tone={tone}
      aria-label={accessibilityLabel}
      title={label === undefined ? title : undefined}
      // Else a screen reader says the title after the same name.
      aria-description={shortcut ?? ''}
      aria-pressed={pressed}
      aria-expanded={expanded}
      aria-busy={busy || undefined}
      disabled={disabled}
      onClick={onPress}
    >
      {busy ? <Spinner size={16} /> : <ButtonIcon size={18} />}
      {label}
    </button>
  );
}

/** Disabled while it works, so that one tap asks once. */
export const RefreshButton = ({
  busy,
  ...rest
}: Pick<DockButtonProps, 'accessibilityLabel' | 'disabled' | 'busy' | 'onPress'>) => (
  <DockButton icon={RefreshCw} {...rest} busy={busy ?? false} disabled={rest.disabled || busy || false} />
);
