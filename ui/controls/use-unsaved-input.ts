import { type SyntheticEvent, useEffect, useState } from 'react';

const askFirst = (event: BeforeUnloadEvent) => event.preventDefault();

/** Goes on what holds the fields of a form: once something was typed, the browser asks before it drops the page. */
export function useUnsavedInput(): { onInput: (event: SyntheticEvent) => void } {
  const [hasInput, setHasInput] = useState(false);
  useEffect(() => {
    if (!hasInput) return;
    addEventListener('beforeunload', askFirst);
    return () => removeEventListener('beforeunload', askFirst);
  }, [hasInput]);
  return { onInput: () => setHasInput(true) };
}
