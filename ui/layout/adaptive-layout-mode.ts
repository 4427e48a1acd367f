export type AdaptiveLayoutMode = 'compact' | 'medium' | 'expanded';

const compactLayoutMaxWidth = 599;
const expandedLayoutMinWidth = 768;
const expandedLayoutMinHeight = 600;
const expandedLayoutMaxFontScale = 1.25;

/** A text size of 1 is the browser's normal one. */
export function adaptiveLayoutMode(width: number, height: number, fontScale: number): AdaptiveLayoutMode {
  if (width <= compactLayoutMaxWidth) return 'compact';
  const isRoomy = width >= expandedLayoutMinWidth && height >= expandedLayoutMinHeight;
  return isRoomy && fontScale <= expandedLayoutMaxFontScale ? 'expanded' : 'medium';
}
