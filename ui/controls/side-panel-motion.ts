import type { PointerEvent as ReactPointerEvent } from 'react';

const opening = { duration: 280, easing: 'cubic-bezier(0.33, 1, 0.68, 1)' };
const closing = { duration: 240, easing: 'cubic-bezier(0.32, 0, 0.67, 0)', fill: 'forwards' } as const;

/** Points in a second above which a short drag closes the panel too. */
const closingSpeed = 650;

/**
 * Slides the panel in or out, from wherever a finger or an interrupted slide has left it. Resolves with false when
 * another slide came between.
 */
export async function slidePanel(panel: HTMLElement, open: boolean): Promise<boolean> {
  const running = panel.getAnimations();
  const isOnTheWay = running.length > 0 || panel.style.transform !== '';
  const from = isOnTheWay ? getComputedStyle(panel).transform : `translateX(${open ? 100 : 0}%)`;
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
  const animation = panel.animate(
    { transform: [from, `translateX(${open ? 0 : 100}%)`] },
    { ...(open ? opening : closing), ...(isStill && { duration: 0 }) },
  );
  for (const each of running) each.cancel();
  panel.style.transform = '';
  return animation.finished.then(
    () => true,
    () => false,
  );
}

/** Moves the panel with a finger or mouse that draws it to the right, until it is let go. */
export function followPanelDrag(down: ReactPointerEvent<HTMLElement>, close: () => void): void {
  const edge = down.currentTarget;
  const panel = edge.parentElement;
  if (!panel || !down.isPrimary) return;
  edge.setPointerCapture(down.pointerId);

  const gesture = new AbortController();
  let last = { x: 0, time: down.timeStamp };
  let speed = 0;

  const drag = (event: PointerEvent) => {
    const x = Math.max(0, event.clientX - down.clientX);
    speed = ((x - last.x) / Math.max(1, event.timeStamp - last.time)) * 1000;
    last = { x, time: event.timeStamp };
    panel.style.transform = `translateX(${x}px)`;
  };
  const release = (event: PointerEvent) => {
    gesture.abort();
    if (last.x === 0) return;
    const closes = event.type === 'pointerup' && (last.x > panel.offsetWidth / 4 || speed > closingSpeed);
    if (closes) close();
    else void slidePanel(panel, true);
  };
  edge.addEventListener('pointermove', drag, { signal: gesture.signal });
  edge.addEventListener('pointerup', release, { signal: gesture.signal });
  edge.addEventListener('pointercancel', release, { signal: gesture.signal });
}
