import type { Icon } from '#ui/controls/icon.ts';
import styles from './toolbar-button.module.css';

interface ToolbarButtonProps {
  icon: Icon;
  accessibilityLabel: string;
  /** For a button that opens something. */
  expanded?: boolean;
  disabled?: boolean;
  onPress: () => void;
}

export function ToolbarButton({
  icon: ButtonIcon,
  accessibilityLabel,
  expanded,
  disabled,
  onPress,
}: ToolbarButtonProps) {
  return (
    <button
      type="button"
      className={styles.button}
      aria-label={accessibilityLabel}
      aria-expanded={expanded}
      disabled={disabled}
      onClick={onPress}
    >
      <ButtonIcon size={19} />
    </button>
  );
}
