export interface Point {
  x: number;
  y: number;
}

/** How a picture lies in its area: magnified around the middle, then shifted. Points are counted from the middle. */
export interface Zoom {
  scale: number;
  shift: Point;
}

const minimumScale = 1;
const maximumScale = 8;
const doubleTapScale = 2.5;

export const unzoomed: Zoom = { scale: minimumScale, shift: { x: 0, y: 0 } };

export const isZoomed = ({ scale }: Zoom): boolean => scale > minimumScale + 0.02;

/** What lay under the fingers when they came stays under them. */
export function pinched(start: Zoom, from: Point, to: Point, factor: number): Zoom {
  const scale = Math.min(maximumScale, Math.max(minimumScale, start.scale * factor));
  const along = (axis: 'x' | 'y') => to[axis] - ((from[axis] - start.shift[axis]) * scale) / start.scale;
  return { scale, shift: { x: along('x'), y: along('y') } };
}

export const panned = (start: Zoom, by: Point): Zoom =>
  isZoomed(start) ? { ...start, shift: { x: start.shift.x + by.x, y: start.shift.y + by.y } } : start;

export const doubleTapped = (zoom: Zoom, at: Point): Zoom =>
  isZoomed(zoom) ? unzoomed : pinched(unzoomed, at, at, doubleTapScale);
