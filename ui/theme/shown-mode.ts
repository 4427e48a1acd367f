import { type AppMode, normalizeAppMode } from '#core/appearance/appearance.ts';
import { readCookie, writeCookie } from '#ui/page-cookies.ts';

/** Read by `index.html` too. */
const cookieName = 'velmora-theme';

/** The mode that the page has been drawn in from its first paint. */
export const shownMode = (): AppMode => normalizeAppMode(readCookie(cookieName));

/** The colours are all in `colors.css`; this chooses between their light and their dark forms. */
export function showMode(mode: AppMode): void {
  if (mode === 'system') delete document.documentElement.dataset.theme;
  else document.documentElement.dataset.theme = mode;
  writeCookie(cookieName, mode === 'system' ? null : mode);
}

/** Gives the system's bars the colour of the page. */
export function colorSystemBars(): void {
  const { backgroundColor } = getComputedStyle(document.body);
  for (const bar of document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"]')) {
    bar.content = backgroundColor;
  }
}
