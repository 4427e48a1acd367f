import { classNames } from '#ui/controls/class-names.ts';
import { CompactSegmentedControl, type SegmentOption } from '#ui/controls/compact-segmented-control.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './choice-row.module.css';

interface ChoiceRowProps<Value extends string> {
  label: string;
  /** For few short options: they stand beside the label. */
  inline?: boolean;
  value: Value;
  options: readonly SegmentOption<Value>[];
  onChange: (value: Value) => void;
}

/** A row of a form whose choices are all in sight. */
export function ChoiceRow<Value extends string>({ label, inline = false, ...choice }: ChoiceRowProps<Value>) {
  return (
    <div className={classNames(styles.row, inline && styles.inline)}>
      <Text variant="rowName">{label}</Text>
      <CompactSegmentedControl accessibilityLabel={label} fullWidth={!inline} {...choice} />
    </div>
  );
}
