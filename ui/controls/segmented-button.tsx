import type { KeyboardEvent } from 'react';
import { classNames } from './class-names.ts';
import type { Icon } from './icon.ts';
import styles from './segmented-button.module.css';
import { Text } from './text.tsx';

interface SegmentedButtonProps<Value> {
  value: Value;
  /** The current value of the group. */
  selectedValue: Value;
  label: string;
  icon?: Icon;
  /** `header` and `headerLarge`: in the header of a page. `plain`: in a track. */
  variant?: 'card' | 'header' | 'headerLarge' | 'plain';
  onPress: (value: Value) => void;
}

/** One of a row of choices. The row around them is a `radiogroup` with a name. */
export function SegmentedButton<Value>({
  value,
  selectedValue,
  label,
  icon: SegmentIcon,
  variant = 'card',
  onPress,
}: SegmentedButtonProps<Value>) {
  const isSelected = value === selectedValue;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a radio input reports no press on the chosen one.
    <button
      type="button"
      role="radio"
      aria-checked={isSelected}
      className={classNames(styles.segment, styles[variant])}
      onClick={() => onPress(value)}
      onKeyDown={moveBetweenSegments}
    >
      {SegmentIcon && <SegmentIcon size={variant === 'card' ? 17 : 14} className={styles.icon} />}
      <Text lines={1} className={styles.label}>
        {label}
      </Text>
    </button>
  );
}

const steps: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

function moveBetweenSegments(event: KeyboardEvent<HTMLElement>): void {
  const step = steps[event.key];
  const group = event.currentTarget.closest('[role=radiogroup]');
  if (!step || !group) return;
  event.preventDefault();
  const segments = [...group.querySelectorAll<HTMLElement>('[role=radio]')];
  const next = segments.at((segments.indexOf(event.currentTarget) + step) % segments.length);
  next?.focus();
  next?.click();
}
