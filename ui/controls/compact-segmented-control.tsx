import { useId } from 'react';
import { classNames } from './class-names.ts';
import styles from './compact-segmented-control.module.css';

export interface SegmentOption<Value extends string> {
  value: Value;
  label: string;
}

interface CompactSegmentedControlProps<Value extends string> {
  /** What is chosen among. */
  accessibilityLabel: string;
  value: Value;
  options: readonly SegmentOption<Value>[];
  fullWidth?: boolean;
  onChange: (value: Value) => void;
}

/** One of two to four fixed values. */
export function CompactSegmentedControl<Value extends string>({
  accessibilityLabel,
  value,
  options,
  fullWidth = false,
  onChange,
}: CompactSegmentedControlProps<Value>) {
  const group = useId();
  return (
    <div
      role="radiogroup"
      aria-label={accessibilityLabel}
      className={classNames(styles.track, fullWidth && styles.fullWidth)}
      style={fullWidth ? undefined : { minWidth: Math.max(116, 72 * options.length) }}
    >
      {options.map((option) => (
        <label key={option.value} className={styles.segment}>
          <input
            type="radio"
            name={group}
            className={styles.radio}
            checked={option.value === value}
            onChange={() => onChange(option.value)}
          />
          <span className={styles.label}>{option.label}</span>
        </label>
      ))}
    </div>
  );
}
