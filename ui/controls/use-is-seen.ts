import { useEffect, useState } from 'react';
import { onceSeen } from './steady-input.ts';

/**
 * Whether a question takes answers. One that has come up by itself takes none that was meant for something else.
 * `mayBeWanted`: it may as well be what the user has just tapped for.
 */
export function useIsSeen(question: unknown, mayBeWanted = false): boolean {
  const [seen, setSeen] = useState<unknown>();
  useEffect(() => onceSeen(() => setSeen(question), mayBeWanted), [question, mayBeWanted]);
  return seen === question;
}
