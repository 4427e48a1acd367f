import { useEffect, useState } from 'react';

/** In milliseconds. What takes longer may wait for a machine that doesn't answer. */
const patience = 5000;

/** Whether its user stays until the work has ended, as it is about to. What hangs can be left, and goes on. */
export function useIsHeld(isBusy: boolean): boolean {
  const [isHanging, setIsHanging] = useState(false);
  useEffect(() => {
    if (!isBusy) return;
    const timer = setTimeout(() => setIsHanging(true), patience);
    return () => {
      clearTimeout(timer);
      setIsHanging(false);
    };
  }, [isBusy]);
  return isBusy && !isHanging;
}
