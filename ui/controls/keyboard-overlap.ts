import { type RefObject, useEffect, useState } from 'react';

/** Left free between the focused field and the keyboard. */
const fieldMargin = 24;

/**
 * The height that the on-screen keyboard covers of an element. One that scrolls is scrolled to keep the focused field in
 * sight. Where the system shrinks the whole window for the keyboard, nothing is covered and only the scrolling is left.
 */
export function useKeyboardOverlap(covered: RefObject<HTMLElement | null>): number {
  const [overlap, setOverlap] = useState(0);

  useEffect(() => {
    const viewport = window.visualViewport;
    const element = covered.current;
    if (!viewport || !element) return;
    let pendingCheck = 0;

    const scheduleCheck = (delay: number) => {
      clearTimeout(pendingCheck);
      pendingCheck = window.setTimeout(() => showFocusedField(element, viewport), delay);
    };
    const measure = () => {
      // A page that the user has magnified has a small viewport without any keyboard.
      const isMagnified = viewport.scale > 1.01;
      // An element that still slides in reaches below the window.
      const bottom = Math.min(element.getBoundingClientRect().bottom, window.innerHeight);
      setOverlap(isMagnified ? 0 : Math.max(0, Math.round(bottom - visibleBottom(viewport))));
      // The new room below the content has to be there first.
      if (!isMagnified) scheduleCheck(50);
    };
    const onFocus = () => {
      if (window.innerHeight - viewport.height > 1) scheduleCheck(0);
    };

    viewport.addEventListener('resize', measure);
    element.addEventListener('focusin', onFocus);
    // A layer around it may have made room for the keyboard already.
    const resizing = new ResizeObserver(measure);
    resizing.observe(element);
    return () => {
      clearTimeout(pendingCheck);
      viewport.removeEventListener('resize', measure);
      element.removeEventListener('focusin', onFocus);
      resizing.disconnect();
    };
  }, [covered]);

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
