import { type RefObject, useEffect } from 'react';
import { doubleTapped, isZoomed, type Point, panned, pinched, unzoomed, type Zoom } from './image-zoom.ts';

/** Milliseconds and pixels between two taps that count as one. */
const doubleTapTime = 300;
const doubleTapReach = 30;
/** A finger that goes farther doesn't tap. */
const tapReach = 10;

/** Pinch, drag and double tap on the area move the picture in it, without drawing anything anew. */
export function useImageGestures(
  area: RefObject<HTMLElement | null>,
  picture: RefObject<HTMLElement | null>,
  /** Another one begins unzoomed. */
  source: string | null,
): void {
  useEffect(() => {
    const frame = area.current;
    if (!frame || !source) return;
    const listening = new AbortController();
    const fingers = new Map<number, Point>();
    let zoom = unzoomed;
    /** Where fingers and picture were when the last finger came or went. */
    let start = { zoom, middle: { x: 0, y: 0 }, spread: 0 };
    let moved = 0;
    let lastTap: (Point & { time: number }) | null = null;

    const show = (next: Zoom, isAnimated = false) => {
      zoom = next;
      const image = picture.current;
      if (!image) return;
      image.style.transition = isAnimated ? 'transform 180ms ease-out' : 'none';
      image.style.transform = `translate(${zoom.shift.x}px, ${zoom.shift.y}px) scale(${zoom.scale})`;
    };
    const pointOf = ({ clientX, clientY }: MouseEvent): Point => {
      const { left, top, width, height } = frame.getBoundingClientRect();
      return { x: clientX - left - width / 2, y: clientY - top - height / 2 };
    };
    const begin = () => {
      start = { zoom, ...spreadOf([...fingers.values()]) };
    };
    const listen = <Type extends 'pointerdown' | 'pointermove' | 'pointerup' | 'pointercancel' | 'wheel'>(
      type: Type,
      on: (event: HTMLElementEventMap[Type]) => void,
    ) => frame.addEventListener(type, on, { passive: false, signal: listening.signal });

    listen('pointerdown', (event) => {
      frame.setPointerCapture(event.pointerId);
      if (fingers.size === 0) moved = 0;
      fingers.set(event.pointerId, pointOf(event));
      begin();
    });
    listen('pointermove', (event) => {
      if (!fingers.has(event.pointerId)) return;
      fingers.set(event.pointerId, pointOf(event));
      const now = spreadOf([...fingers.values()]);
      const by = { x: now.middle.x - start.middle.x, y: now.middle.y - start.middle.y };
      moved = Math.max(moved, Math.hypot(by.x, by.y), Math.abs(now.spread - start.spread));
      show(
        fingers.size > 1
          ? pinched(start.zoom, start.middle, now.middle, now.spread / start.spread)
          : panned(start.zoom, by),
      );
    });
    const lift = (event: PointerEvent) => {
      if (!fingers.delete(event.pointerId)) return;
      begin();
      if (fingers.size > 0) return;
      const at = pointOf(event);
      if (event.type === 'pointerup' && moved <= tapReach) tap({ ...at, time: event.timeStamp });
      else if (!isZoomed(zoom)) show(unzoomed, true);
    };
    const tap = (at: Point & { time: number }) => {
      const isSecond =
        lastTap !== null &&
        at.time - lastTap.time < doubleTapTime &&
        Math.hypot(at.x - lastTap.x, at.y - lastTap.y) < doubleTapReach;
      lastTap = isSecond ? null : at;
      if (isSecond) show(doubleTapped(zoom, at), true);
    };
    listen('pointerup', lift);
    listen('pointercancel', lift);
    // A mouse's wheel, and two fingers on a trackpad.
    listen('wheel', (event) => {
      event.preventDefault();
      const at = pointOf(event);
      show(pinched(zoom, at, at, Math.exp(-event.deltaY / (event.ctrlKey ? 100 : 400))));
      if (!isZoomed(zoom)) show(unzoomed);
    });
    show(unzoomed);
    return () => listening.abort();
  }, [area, picture, source]);
}

function spreadOf(points: Point[]): { middle: Point; spread: number } {
  const [one = { x: 0, y: 0 }, other = one] = points;
  return {
    middle: { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 },
    spread: Math.max(1, Math.hypot(one.x - other.x, one.y - other.y)),
  };
}
