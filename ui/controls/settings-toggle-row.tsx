import formRow from './form-row.module.css';
import styles from './settings-toggle-row.module.css';
import { Text } from './text.tsx';
import { ToggleSwitch } from './toggle-switch.tsx';

interface SettingsToggleRowProps {
  title: string;
  subtitle?: string | undefined;
  value: boolean;
  disabled?: boolean;
  onValueChange: (value: boolean) => void;
}

export function SettingsToggleRow({
  title,
  subtitle,
  value,
  disabled = false,
  onValueChange,
}: SettingsToggleRowProps) {
  return (
    <div className={`${formRow.row} ${styles.row}`}>
      <div className={styles.texts}>
        <Text className={styles.title}>{title}</Text>
        {subtitle && <Text className={styles.subtitle}>{subtitle}</Text>}
      </div>
      <ToggleSwitch
        accessibilityLabel={title}
        value={value}
        disabled={disabled}
        onValueChange={onValueChange}
      />
    </div>
  );
}
