import { type AppMode, normalizeAppMode } from '#core/appearance/appearance.ts';

/** Read by `index.html` too. */
const storageKey = 'velmora-theme';

/** The mode that the page has been drawn in from its first paint. */
export const shownMode = (): AppMode => normalizeAppMode(localStorage.getItem(storageKey));

/** The colours are all in `colors.css`; this chooses between their light and their dark forms. */
export function showMode(mode: AppMode): void {
  if (mode === 'system') {
    delete document.documentElement.dataset.theme;
    localStorage.removeItem(storageKey);
  } else {
    document.documentElement.dataset.theme = mode;
    localStorage.setItem(storageKey, mode);
  }
}

/** Gives the system's bars the colour of the page. */
export function colorSystemBars(): void {
  const { backgroundColor } = getComputedStyle(document.body);
  for (const bar of document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"]')) {
    bar.content = backgroundColor;
  }
}
