import { type RefObject, useEffect, useEffectEvent } from 'react';

/** How far the finger goes, in pixels. */
const enough = 90;
const farthest = 140;

/** A list that is pulled down at its top is loaded again. The mark follows the finger and turns when it is enough. */
export function usePullToRefresh(
  scroller: RefObject<HTMLElement | null>,
  mark: RefObject<HTMLElement | null>,
  /** Null: not now. */
  refresh: (() => void) | null,
): void {
  const run = useEffectEvent(() => refresh?.());
  const isEnabled = refresh !== null;

  useEffect(() => {
    const list = scroller.current;
    if (!list || !isEnabled) return;
    const listening = new AbortController();
    let start: Touch | null = null;
    let distance = 0;

    const show = () => {
      if (!mark.current) return;
      mark.current.style.transform = `translateY(${distance / 2}px) rotate(${distance * 3}deg)`;
      mark.current.style.opacity = String(Math.min(1, distance / enough));
    };
    const listen = (
      type: 'touchstart' | 'touchmove' | 'touchend' | 'touchcancel',
      on: (e: TouchEvent) => void,
    ) => list.addEventListener(type, on, { passive: true, signal: listening.signal });

    listen('touchstart', ({ touches }) => {
      start = touches.length === 1 && list.scrollTop <= 0 ? (touches[0] ?? null) : null;
    });
    listen('touchmove', ({ touches: [finger] }) => {
      if (!start || !finger) return;
      const [across, down] = [finger.clientX - start.clientX, finger.clientY - start.clientY];
      // A push aside uncovers a row's actions.
      if (distance === 0 && (down <= 0 || Math.abs(across) > down)) {
        start = null;
        return;
      }
      distance = Math.min(farthest, Math.max(0, down));
      show();
    });
    const release = (isWanted: boolean) => {
      if (isWanted && distance >= enough) run();
      start = null;
      distance = 0;
      show();
    };
    listen('touchend', () => release(true));
    listen('touchcancel', () => release(false));
    return () => listening.abort();
  }, [scroller, mark, isEnabled]);
}
