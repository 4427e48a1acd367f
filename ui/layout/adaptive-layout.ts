import { useSyncExternalStore } from 'react';
import { type AdaptiveLayoutMode, adaptiveLayoutMode } from './adaptive-layout-mode.ts';

export interface AdaptiveLayout {
  mode: AdaptiveLayoutMode;
  isCompact: boolean;
  /** Lists stand beside their details. */
  isExpanded: boolean;
  /** At both sides of a page. */
  horizontalPadding: number;
  /** The user's text size: 1 is the browser's normal one. */
  fontScale: number;
}

const paddings: Record<AdaptiveLayoutMode, number> = { compact: 16, medium: 24, expanded: 28 };

/** Draws again only when the layout changes, not with every step of a resized window. */
export const useAdaptiveLayout = (): AdaptiveLayout => useSyncExternalStore(listenToWindow, currentLayout);

let window = { width: 0, height: 0 };
let layout: AdaptiveLayout | null = null;

function listenToWindow(listener: () => void) {
  addEventListener('resize', listener);
  return () => removeEventListener('resize', listener);
}

function currentLayout(): AdaptiveLayout {
  window = { width: innerWidth, height: heightWithoutKeyboard() };
  const fontScale = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16;
  const mode = adaptiveLayoutMode(window.width, window.height, fontScale);
  if (layout?.mode !== mode || layout.fontScale !== fontScale) {
    layout = {
      mode,
      isCompact: mode === 'compact',
      isExpanded: mode === 'expanded',
      horizontalPadding: paddings[mode],
      fontScale,
    };
  }
  return layout;
}

/** The on-screen keyboard shortens the page; the layout must not change under the typing user. */
function heightWithoutKeyboard(): number {
  const isTyping = document.activeElement?.matches('input, textarea, [contenteditable], iframe') ?? false;
  return isTyping && innerWidth === window.width ? Math.max(innerHeight, window.height) : innerHeight;
}
