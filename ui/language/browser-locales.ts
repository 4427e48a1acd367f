import type { Observed } from '#contract/listen.ts';

/** The languages of whoever looks at the page; the host may run elsewhere, in another one. */
export const browserLocales: Observed<readonly string[]> = {
  get: () => navigator.languages,
  listen(listener) {
    const report = () => listener(navigator.languages);
    addEventListener('languagechange', report);
    return () => removeEventListener('languagechange', report);
  },
};
