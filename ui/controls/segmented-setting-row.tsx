import { CompactSegmentedControl, type SegmentOption } from './compact-segmented-control.tsx';
import styles from './segmented-setting-row.module.css';
import { Text } from './text.tsx';

interface SegmentedSettingRowProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly SegmentOption<Value>[];
  onChange: (value: Value) => void;
}

/** A row of a group whose choices all show at once. */
export function SegmentedSettingRow<Value extends string>({
  label,
  ...control
}: SegmentedSettingRowProps<Value>) {
  return (
    <div className={styles.row}>
      <Text variant="rowName">{label}</Text>
      <CompactSegmentedControl accessibilityLabel={label} fullWidth {...control} />
    </div>
  );
}
