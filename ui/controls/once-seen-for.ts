import type { Unlisten } from '#contract/listen.ts';

/** Calls back so many milliseconds after what is on its way can be seen: a busy page draws it later, a hidden one once it is looked at. */
export function onceSeenFor(milliseconds: number, done: () => void): Unlisten {
  let timer = 0;
  let drawing = requestAnimationFrame(() => {
    drawing = requestAnimationFrame(() => {
      timer = window.setTimeout(done, milliseconds);
    });
  });
  return () => {
    cancelAnimationFrame(drawing);
    clearTimeout(timer);
  };
}
