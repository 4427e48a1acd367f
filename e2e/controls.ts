import type { Locator, Page } from '@playwright/test';

/** By its whole name, or by what a pattern finds in it. */
export const button = (within: Page | Locator, name: string | RegExp) =>
  within.getByRole('button', { name, exact: true });

export const field = (within: Page | Locator, name: string) =>
  within.getByRole('textbox', { name, exact: true });

/** The page's own notice while its host doesn't answer. */
export const awayNotice = (page: Page) => page.getByText(/^(Reconnecting…|Velmora does not answer)$/);
