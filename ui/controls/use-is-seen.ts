import { useEffect, useState } from 'react';
import { isWanted, pause } from './steady-input.ts';

/**
 * Whether a question, or a button that has come to another's place, takes answers: a fixed time after it can be seen. Until
 * then `aria-disabled` shall say that it doesn't. `mayBeWanted`: it may as well be what the user has just tapped for.
 */
export function useIsSeen(question: unknown, mayBeWanted = false): boolean {
  const [seen, setSeen] = useState<unknown>();
  useEffect(() => {
    if (mayBeWanted && isWanted()) return setSeen(question);
    let isOver = false;
    const wait = () => setTimeout(() => isOver || setSeen(question), pause);
    // A busy page draws it later, a hidden one when it is looked at again.
    requestAnimationFrame(() => requestAnimationFrame(wait));
    return () => {
      isOver = true;
    };
  }, [question, mayBeWanted]);
  return seen === question;
}
