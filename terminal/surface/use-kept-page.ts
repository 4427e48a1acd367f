import { type RefObject, useEffect } from 'react';

/**
 * Ctrl+W deletes a word in a shell, but closes the page in most browsers. The page hears no more than Ctrl: while that is
 * held on the terminal's screen, the browser asks before it closes anything.
 */
export function useKeptPage(screen: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const end = new AbortController();
    const { signal } = end;
    let isHeld = false;
    const follow = ({ ctrlKey, target }: KeyboardEvent) => {
      isHeld = ctrlKey && screen.current?.contains(target as Node) === true;
    };
    addEventListener('keydown', follow, { signal, capture: true });
    addEventListener('keyup', follow, { signal, capture: true });
    addEventListener('blur', () => (isHeld = false), { signal });
    addEventListener('beforeunload', (event) => isHeld && event.preventDefault(), { signal });
    return () => end.abort();
  }, [screen]);
}
