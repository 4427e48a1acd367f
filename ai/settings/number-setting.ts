/** Reads a whole number; anything but a number is taken for missing, and one out of range for the nearest. */
export const numberSetting =
  (standard: number, min: number, max: number) =>
  (value: unknown): number =>
    typeof value === 'number' && !Number.isNaN(value)
      ? Math.min(max, Math.max(min, Math.trunc(value)))
      : standard;
