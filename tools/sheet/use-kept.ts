import { useState } from 'react';

/** A sheet keeps what it shows while it slides away, and then forgets it: opened again, it begins anew. */
export function useKept<Value>(value: Value | null): [kept: Value | null, forget: () => void] {
  const [kept, setKept] = useState(value);
  if (value !== null && value !== kept) setKept(value);
  return [value ?? kept, () => setKept(null)];
}
