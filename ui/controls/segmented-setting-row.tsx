import { classNames } from './class-names.ts';
import { CompactSegmentedControl, type SegmentOption } from './compact-segmented-control.tsx';
import styles from './segmented-setting-row.module.css';
import { Text } from './text.tsx';

interface SegmentedSettingRowProps<Value extends string> {
  label: string;
  /** For few short options: they stand beside the label. */
  inline?: boolean;
  value: Value;
  options: readonly SegmentOption<Value>[];
  onChange: (value: Value) => void;
}

/** A row of a group whose choices all show at once. */
export function SegmentedSettingRow<Value extends string>({
  label,
  inline = false,
  ...control
}: SegmentedSettingRowProps<Value>) {
  return (
    <div className={classNames(styles.row, inline && styles.inline)}>
      <Text variant="rowName">{label}</Text>
      <CompactSegmentedControl accessibilityLabel={label} fullWidth={!inline} {...control} />
    </div>
  );
}
