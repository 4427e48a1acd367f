import type { Unlisten } from '#contract/listen.ts';
import { frontLayer } from './front-layer.ts';

// The app may change by itself what a key or a tap goes to: another terminal, a new shell, a question, a button that does
// something else by now. Then they count only from somebody who can have seen it: after a pause, or after a tap on it.

/** In milliseconds. Who goes on without such a pause may still be at what was there before. */
const pause = 800;

/** In milliseconds. Nobody answers sooner to what he sees. */
const glance = 200;

/** In milliseconds. What comes so soon after a tap is what it was for. */
const timeToCome = 1000;

/** The last key and what it went to. Null: the user has looked up since, and waits for what comes. */
let typed: { time: number; goal: unknown } | null = null;
let lookedUpAt = Number.NEGATIVE_INFINITY;
/** When something else got the keyboard. */
let changedAt = Number.NEGATIVE_INFINITY;
export const lastChange = (): number => changedAt;
/** When a key or tap last met nothing that was ready for it. */
let astrayAt = Number.NEGATIVE_INFINITY;

/** The user has tapped, closed a layer, gone back or come back to the page: what comes then is what he waits for. */
export function userLooksUp(): void {
  typed = null;
  lookedUpAt = performance.now();
}

/** The user has tapped a terminal: he types there next, and waits for nothing else. Null: he types at nothing. */
export function userTypesAt(terminal: Element | null): void {
  typed = { time: performance.now(), goal: terminal && goalOf(terminal) };
  lookedUpAt = Number.NEGATIVE_INFINITY;
}

/** Whether what comes up now may take the keyboard: it takes it from nobody who was at something else. */
export const isAwaited = (): boolean => typed === null;

export const isTyping = (): boolean => typed !== null && performance.now() - typed.time < pause;

const isWanted = (time: number): boolean => time - lookedUpAt < timeToCome;

/** Calls back once whoever types or taps can have seen what has just come up: at once if it `mayBeWanted`, and is. */
export function onceSeen(callback: () => void, mayBeWanted: boolean): Unlisten {
  if (mayBeWanted && isWanted(performance.now())) {
    callback();
    return () => {};
  }
  // A busy page draws it later.
  let cameAt = Number.POSITIVE_INFINITY;
  requestAnimationFrame(() => requestAnimationFrame((time) => (cameAt = time)));
  const timer = setInterval(() => {
    if (performance.now() - Math.max(cameAt, lookedUpAt, astrayAt) < pause) return;
    clearInterval(timer);
    callback();
  }, 50);
  return () => clearInterval(timer);
}

/** Its user can't have seen where it goes. */
export function refuse(event: Event): void {
  astrayAt = event.timeStamp;
  event.preventDefault();
  event.stopImmediatePropagation();
}

export function steadyKeys(): void {
  let isRefused = false;
  /** What lay in front when a key last counted. */
  let seen: Element | undefined;
  addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, metaKey, timeStamp } = event;
      const front = frontLayer();
      // Who writes at a layer that he has opened can close it at once, though it takes no text.
      if (key === 'Escape' && front === seen && front?.matches(':not([data-unasked])')) userLooksUp();
      isRefused = isBlind(event);
      if (!isRefused) seen = front;
      if (!(event.target as Element).matches(':read-write')) {
        // Who answers a question looks at it first: other keys than those for its fields were meant for something else.
        astrayAt = timeStamp;
        // Whoever writes where no text goes looks at his keys: those that follow press no button.
        if (/^[^ ]$/u.test(key) && !ctrlKey && !metaKey) userTypesAt(null);
      }
      if (!isRefused && key === 'Escape' && front) userLooksUp();
    },
    true,
  );
  // An input method writes without asking the key.
  for (const type of ['keydown', 'beforeinput', 'input', 'compositionstart', 'compositionend', 'paste']) {
    addEventListener(type, (event) => isRefused && refuse(event), true);
  }
  // What comes without a key, as by a menu of the browser, goes where its user has pointed.
  addEventListener('keyup', () => (isRefused = false), true);
  // By Enter or Space.
  addEventListener('click', ({ isTrusted, detail }) => isTrusted && detail === 0 && userLooksUp(), true);
  let focused: unknown;
  document.addEventListener('focusin', ({ timeStamp }) => {
    // What took the focus may have given it back.
    const goal = goalOf(document.activeElement);
    if (goal !== focused) changedAt = timeStamp;
    focused = goal;
  });

  /** Nobody hears what is typed there. */
  let frame: Element | null = null;
  addEventListener('blur', () => (frame = document.activeElement?.closest('iframe') ?? null));
  addEventListener('pointerdown', () => (frame = null), true);
  addEventListener('focus', ({ isTrusted, timeStamp: time }) => {
    if (isTrusted) typed = frame && { time, goal: frame };
  });
}

/** Whether a key, or one on the screen, was meant for something else. */
export function isBlind({ target, timeStamp: time }: KeyboardEvent | PointerEvent): boolean {
  const front = frontLayer();
  // It gets the keyboard a moment after it has come.
  const isBehind = front !== undefined && target !== document.body && !front.contains(target as Node);
  const goal = isBehind ? front : goalOf(target as Element);
  const isTypedOn =
    typed !== null &&
    typed.goal !== goal &&
    !isWanted(time) &&
    (time - typed.time < pause || time - changedAt < glance);
  typed = { time, goal: isTypedOn ? typed?.goal : goal };
  return isBehind || isTypedOn;
}

/** What keys go to, as their user sees it: a terminal with its connection, else a layer or a screen. */
function goalOf(element: Element | null): unknown {
  const place = element?.closest<HTMLElement>(
    '[data-connection], [role=dialog], [role=alertdialog], [data-place]',
  );
  return place?.dataset.connection ?? place ?? frontLayer();
}
