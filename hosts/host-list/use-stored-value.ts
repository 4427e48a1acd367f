import { useCallback, useEffect, useState } from 'react';
import type { ScreenValue } from '#core/screen-values.host.ts';
import { knownStoredValue, readStoredValue, writeStoredValue } from './stored-values.ts';

/** How a user likes a screen on this device. Undefined until it is read; written only when the user changes it. */
export function useStoredValue<Value>(
  key: ScreenValue,
  initial: Value,
  isValid: (stored: unknown) => stored is Value,
): [Value | undefined, (value: Value) => void] {
  const [start] = useState({ initial, isValid });
  const [value, setValue] = useState<Value | undefined>(() => {
    const known = knownStoredValue(key);
    return known ? orInitial(known.value) : undefined;
  });

  function orInitial(stored: unknown): Value {
    return start.isValid(stored) ? stored : start.initial;
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: `orInitial` stays the one of the first call.
  useEffect(() => {
    readStoredValue(key)
      .catch(() => undefined)
      // Whatever the user has chosen meanwhile counts.
      .then((stored) => setValue((now) => now ?? orInitial(stored)));
  }, [key]);

  const store = useCallback(
    (next: Value) => {
      setValue(next);
      writeStoredValue(key, next).catch((error) => console.error(`[hosts] failed to keep ${key}`, error));
    },
    [key],
  );
  return [value, store];
}
