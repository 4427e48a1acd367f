import type { PointerEvent as ReactPointerEvent } from 'react';
import { frontLayer } from './browser-history.ts';
import { navigation } from './navigation.ts';
import { dragScreens, moveScreen } from './screen-motion.ts';
import styles from './screen-stack.module.css';

/** Pixels in a millisecond above which a short swipe closes the screen too. */
const closingSpeed = 0.5;

/** The left edge of a screen, from where a finger drags it away. A strip of its own: a scroller would take the gesture. */
export const EdgeSwipe = () => <div className={styles.edge} onPointerDown={followFinger} />;

function followFinger(down: ReactPointerEvent<HTMLElement>) {
  const upper = down.currentTarget.parentElement;
  const lower = upper?.previousElementSibling;
  if (down.pointerType === 'mouse' || frontLayer() || !upper || !(lower instanceof HTMLElement)) return;

  const gesture = new AbortController();
  let last = { x: 0, time: down.timeStamp };
  let speed = 0;

  const drag = (event: PointerEvent) => {
    if (event.pointerId !== down.pointerId) return;
    const x = Math.max(0, event.clientX - down.clientX);
    speed = (x - last.x) / Math.max(1, event.timeStamp - last.time);
    last = { x, time: event.timeStamp };
    dragScreens(upper, lower, x);
  };
  const release = (event: PointerEvent) => {
    if (event.pointerId !== down.pointerId) return;
    gesture.abort();
    if (last.x === 0) return;
    const closes = event.type === 'pointerup' && (last.x > upper.offsetWidth / 2 || speed > closingSpeed);
    if (closes) return navigation.back();
    void moveScreen(upper, 'slide', 'front', 'front');
    void moveScreen(lower, 'slide', 'behind', 'behind');
  };
  addEventListener('pointermove', drag, { signal: gesture.signal });
  addEventListener('pointerup', release, { signal: gesture.signal });
  addEventListener('pointercancel', release, { signal: gesture.signal });
}
