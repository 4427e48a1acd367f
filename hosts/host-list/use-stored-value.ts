import { useCallback, useEffect, useState } from 'react';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';

/** How a user likes a screen on this device. Undefined until it is read; written only when the user changes it. */
export function useStoredValue<Value>(
  key: string,
  initial: Value,
  isValid: (stored: unknown) => stored is Value,
): [Value | undefined, (value: Value) => void] {
  const [value, setValue] = useState<Value>();
  const [start] = useState({ initial, isValid });

  useEffect(() => {
    let isCurrent = true;
    readValue(key)
      .catch(() => undefined)
      .then((stored) => {
        // Whatever the user has chosen meanwhile counts.
        if (isCurrent) setValue((now) => now ?? (start.isValid(stored) ? stored : start.initial));
      });
    return () => {
      isCurrent = false;
    };
  }, [key, start]);

  const store = useCallback(
    (next: Value) => {
      setValue(next);
      writeValue(key, next).catch((error) => console.error(`[hosts] failed to keep ${key}`, error));
    },
    [key],
  );
  return [value, store];
}

const readValue = async (key: string): Promise<unknown> =>
  getJSONValue<unknown>(await openVelmoraDatabase(), key, undefined);

const writeValue = async (key: string, value: unknown): Promise<void> =>
  setJSONValue(await openVelmoraDatabase(), key, value);
