/*
 * Draws a browser range input and passes the share that is filled to the stylesheet as a custom
 * property, while the caller keeps the value.
 */
import type { CSSProperties } from 'react';
import styles from './native-slider.module.css';

interface NativeSliderProps {
  value: number;
  min: number;
  max: number;
  step: number;
  accessibilityLabel?: string;
  /** Called with each value that the thumb passes. */
  onValueChange: (value: number) => void;
}

export function NativeSlider({
  value,
  min,
  max,
  step,
  accessibilityLabel,
  onValueChange,
}: NativeSliderProps) {
  // 30 between 10 and 50 gives 20 / 40 = 0.5; an empty range gives 0 instead of a division by
  // zero.
  const filled = max > min ? (value - min) / (max - min) : 0;
  return (
    <input
      type="range"
      className={styles.slider}
      style={{ '--filled': filled } as CSSProperties}
      aria-label={accessibilityLabel}
      value={value}
      min={min}
      max={max}
      step={step}
      onChange={(event) => onValueChange(event.target.valueAsNumber)}
    />
  );
}
