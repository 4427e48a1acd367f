import { Switch } from '@base-ui/react/switch';
import styles from './toggle-switch.module.css';

interface ToggleSwitchProps {
  accessibilityLabel: string;
  value: boolean;
  disabled?: boolean;
  onValueChange: (value: boolean) => void;
}

export const ToggleSwitch = ({
  accessibilityLabel,
  value,
  disabled = false,
  onValueChange,
}: ToggleSwitchProps) => (
  <Switch.Root
    className={styles.switch ?? ''}
    aria-label={accessibilityLabel}
    checked={value}
    disabled={disabled}
    onCheckedChange={onValueChange}
  >
    <Switch.Thumb className={styles.thumb ?? ''} />
  </Switch.Root>
);
