import { useEffect, useState } from 'react';
import { onceSeenFor } from './once-seen-for.ts';
import { isWanted, pause } from './steady-input.ts';

/**
 * Whether a question, or a button that has come to another's place, takes answers: a fixed time after it can be seen. Until
 * then `aria-disabled` shall say that it doesn't. `mayBeWanted`: it may as well be what the user has just tapped for.
 */
export function useIsSeen(question: unknown, mayBeWanted = false): boolean {
  const [seen, setSeen] = useState<unknown>();
  useEffect(() => {
    if (mayBeWanted && isWanted()) return setSeen(question);
    const stop = onceSeenFor(pause, () => setSeen(question));
    return () => {
      stop();
      // What goes and soon comes back is as new as the first time.
      setSeen(undefined);
    };
  }, [question, mayBeWanted]);
  return seen === question;
}
