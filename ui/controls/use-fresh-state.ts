import { useState } from 'react';

/** State of a layer, such as a choice that is not yet given back. Each opening starts from the value given then. */
export function useFreshState<Value>(visible: boolean, value: Value) {
  const [state, setState] = useState(value);
  const [wasVisible, setWasVisible] = useState(visible);
  if (visible !== wasVisible) {
    setWasVisible(visible);
    if (visible) setState(value);
  }
  return [state, setState] as const;
}
