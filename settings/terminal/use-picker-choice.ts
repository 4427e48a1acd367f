import { useState } from 'react';

/** What a sheet has chosen but not yet given back. Each opening starts from the value that is set. */
export function usePickerChoice<Value>(visible: boolean, value: Value) {
  const [choice, setChoice] = useState(value);
  const [wasVisible, setWasVisible] = useState(visible);
  if (visible !== wasVisible) {
    setWasVisible(visible);
    if (visible) setChoice(value);
  }
  return [choice, setChoice] as const;
}
