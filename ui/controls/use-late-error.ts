import { useState } from 'react';

/** What is wrong with a field, once the user has left it: a text may become right while it is typed. */
export function useLateError(error: string | undefined, value: string) {
  const [isDue, setIsDue] = useState(value !== '');
  return {
    error: isDue ? error : undefined,
    /** An error that is seen stays until it is mended. */
    onFocus: () => setIsDue(isDue && Boolean(error)),
    onBlur: () => setIsDue(true),
  };
}
