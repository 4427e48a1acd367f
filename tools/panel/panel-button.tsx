import { RefreshCw } from 'lucide-react';
import type { Icon } from '#ui/controls/icon.ts';
import { Spinner } from '#ui/controls/spinner.tsx';
import styles from './panel-button.module.css';

interface PanelButtonProps {
  icon: Icon;
  accessibilityLabel: string;
  /** Shown beside the icon. */
  label?: string;
  /** For one that stays down. */
  pressed?: boolean;
  tone?: 'danger' | 'success' | 'blue' | 'orange';
  disabled?: boolean;
  /** A spinner in the icon's place. */
  busy?: boolean;
  onPress: () => void;
}

/** In the header of a panel, or in its rows. */
export function PanelButton({
  icon: ButtonIcon,
  accessibilityLabel,
  label,
  pressed,
  tone,
  disabled = false,
  busy = false,
  onPress,
}: PanelButtonProps) {
  return (
    <button
      type="button"
      className={styles.button}
      data-tone={tone}
      aria-label={accessibilityLabel}
      aria-pressed={pressed}
      aria-busy={busy || undefined}
      disabled={disabled}
      onClick={onPress}
    >
      {busy ? <Spinner size={16} /> : <ButtonIcon size={17} />}
      {label}
    </button>
  );
}

/** Disabled while it works, so that one tap asks once. */
export const RefreshButton = ({
  busy,
  ...rest
}: Pick<PanelButtonProps, 'accessibilityLabel' | 'disabled' | 'busy' | 'onPress'>) => (
  <PanelButton icon={RefreshCw} {...rest} busy={busy ?? false} disabled={rest.disabled || busy || false} />
);
