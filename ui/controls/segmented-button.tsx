import type { KeyboardEvent } from 'react';
import styles from './segmented-button.module.css';
import { Text } from './text.tsx';

interface SegmentedButtonProps<Value> {
  value: Value;
  /** The current value of the group. */
  selectedValue: Value;
  label: string;
  onPress: (value: Value) => void;
}

/** One of a row of choices in the header of a page. The row around them is a `radiogroup` with a name. */
export function SegmentedButton<Value>({
  value,
  selectedValue,
  label,
  onPress,
}: SegmentedButtonProps<Value>) {
  const isSelected = value === selectedValue;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a radio input reports no press on the chosen one.
    <button
      type="button"
      role="radio"
      aria-checked={isSelected}
      className={styles.segment}
      onClick={() => onPress(value)}
      onKeyDown={moveBetweenSegments}
    >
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
