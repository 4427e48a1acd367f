import type { Transition } from './routes.ts';

/** Where a screen stands among the open ones; a closing one is still above the front. */
export type Place = 'front' | 'behind' | 'closing';

const offsets: Record<Place, number> = { front: 0, behind: -25, closing: 100 };
const slide = { duration: 380, easing: 'cubic-bezier(0.32, 0.72, 0, 1)', fill: 'both' } as const;
const fade = { duration: 200, easing: 'ease', fill: 'both' } as const;

/** The last move of each screen: one that comes to its end later has nothing more to say. */
const lastMoves = new WeakMap<HTMLElement, symbol>();

/**
 * Moves a screen to its place from wherever a finger or an interrupted move has left it. `from` is null for one that
 * has just opened. Resolves when it has arrived, with false when another move came between.
 */
export async function moveScreen(
  node: HTMLElement,
  transition: Transition,
  from: Place | null,
  to: Place,
): Promise<boolean> {
  const move = Symbol();
  lastMoves.set(node, move);
  if (from === null && transition === 'none') {
    // Nothing to take over from, and asking for it would lay out the page before its first paint is due.
    if (to === 'behind') node.dataset.hidden = '';
    return true;
  }
  delete node.dataset.hidden;
  const earlier = node.getAnimations();
  const isOnTheWay = earlier.length > 0 || node.style.transform !== '';
  const { transform, opacity } = getComputedStyle(node);
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
  let animation: Animation | null = null;

  if (transition === 'slide' && !isStill) {
    const start = isOnTheWay ? transform : translation(offsets[from ?? 'closing']);
    animation = node.animate({ transform: [start, translation(offsets[to])] }, slide);
  }
  if (transition === 'fade' && !isStill) {
    // The lower screen only waits until the upper one covers it.
    const start = isOnTheWay ? opacity : Number(from !== null);
    animation = node.animate({ opacity: [start, Number(to !== 'closing')] }, fade);
  }
  for (const each of earlier) each.cancel();
  node.style.transform = '';

  await animation?.finished.catch(() => {});
  if (lastMoves.get(node) !== move) return false;
  if (to === 'behind') node.dataset.hidden = '';
  // A lasting animation would tie what is fixed to the window to the screen instead.
  if (to !== 'closing') animation?.cancel();
  return true;
}

/** Follows a finger that closes the upper screen; `x` is how far it has come. */
export function dragScreens(upper: HTMLElement, lower: HTMLElement, x: number): void {
  delete lower.dataset.hidden;
  upper.style.transform = `translateX(${x}px)`;
  lower.style.transform = translation(offsets.behind * (1 - x / upper.offsetWidth));
}

const translation = (percent: number) => `translateX(${percent}%)`;
