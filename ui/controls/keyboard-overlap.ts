import { type RefObject, useEffect, useState } from 'react';

/** Left free between the focused field and the keyboard. */
const fieldMargin = 24;

/**
 * The height that the on-screen keyboard covers of a scroller, which is scrolled to keep the focused field in sight.
 * Where the system shrinks the whole window for the keyboard, nothing is covered and only the scrolling is left to do.
 */
export function useKeyboardOverlap(scroller: RefObject<HTMLElement | null>): number {
  const [overlap, setOverlap] = useState(0);

  useEffect(() => {
    const viewport = window.visualViewport;
    const element = scroller.current;
    if (!viewport || !element) return;
    let pendingCheck = 0;

    const scheduleCheck = (delay: number) => {
      clearTimeout(pendingCheck);
      pendingCheck = window.setTimeout(() => showFocusedField(element, viewport), delay);
    };
    const measure = () => {
      // A page that the user has magnified has a small viewport without any keyboard.
      const isMagnified = viewport.scale > 1.01;
      setOverlap(
        isMagnified
          ? 0
          : Math.max(0, Math.round(element.getBoundingClientRect().bottom - visibleBottom(viewport))),
      );
      // The new room below the content has to be there first.
      if (!isMagnified) scheduleCheck(50);
    };
    const onFocus = () => {
      if (window.innerHeight - viewport.height > 1) scheduleCheck(0);
    };

    viewport.addEventListener('resize', measure);
    element.addEventListener('focusin', onFocus);
    return () => {
      clearTimeout(pendingCheck);
      viewport.removeEventListener('resize', measure);
      element.removeEventListener('focusin', onFocus);
    };
  }, [scroller]);

  return overlap;
}

const visibleBottom = (viewport: VisualViewport) => viewport.offsetTop + viewport.height;

function showFocusedField(scroller: HTMLElement, viewport: VisualViewport): void {
  const field = document.activeElement;
  if (!field?.matches('input, textarea, [contenteditable]') || !scroller.contains(field)) return;
  const frame = scroller.getBoundingClientRect();
  const place = field.getBoundingClientRect();
  const hidden = place.bottom - (Math.min(frame.bottom, visibleBottom(viewport)) - fieldMargin);
  // A text box higher than the room left shows its beginning.
  const distance = Math.min(hidden, place.top - frame.top - fieldMargin);
  if (distance > 0) scroller.scrollBy({ top: distance, behavior: 'smooth' });
}
