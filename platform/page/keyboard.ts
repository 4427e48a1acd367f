import type { Keyboard, KeyboardFrame } from '#contract/platform.ts';
import { createObserved } from '#platform/observed.ts';

/** The keyboard slides in over many small steps. */
const restAfter = 120;
/** Less is a browser bar that comes or goes. */
const smallestKeyboard = 120;

/** No browser tells of its on-screen keyboard, but the visible part of the page shrinks for it. */
export function createKeyboard(viewport: VisualViewport): Keyboard {
  const frame = createObserved<KeyboardFrame | null>(null);
  let timer = 0;
  let fullWidth = 0;
  let fullHeight = 0;

  const measure = (): KeyboardFrame | null => {
    // A phone that is turned with its keyboard up: what was its width is about its height now.
    if (innerWidth !== fullWidth) fullHeight = frame.get() ? fullWidth : 0;
    fullWidth = innerWidth;
    fullHeight = Math.max(fullHeight, innerHeight);
    const top = Math.round(viewport.offsetTop + viewport.height);
    const height = fullHeight - top;
    const isKeyboard =
      height >= smallestKeyboard && viewport.scale < 1.01 && hasOnScreenKeyboard() && isTyping();
    return isKeyboard ? { top, height } : null;
  };
  const update = () => {
    const next = measure();
    const known = frame.get();
    if (next?.top !== known?.top || next?.height !== known?.height) frame.set(next);
  };
  measure();
  viewport.addEventListener('resize', () => {
    clearTimeout(timer);
    timer = window.setTimeout(update, restAfter);
  });
  return {
    frame,
    dismiss() {
      if (isTyping()) (document.activeElement as HTMLElement).blur();
    },
  };
}

export const hasOnScreenKeyboard = () => matchMedia('(pointer: coarse)').matches;

const isTyping = () => document.activeElement?.matches('input, textarea, [contenteditable]') ?? false;
