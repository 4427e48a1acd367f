import { expect, type Page } from '@playwright/test';

/** Each control that the keyboard reaches shows a frame; fields for text show the focus in their own way, and no second one. */
export async function expectFocusFrames(page: Page): Promise<void> {
  // What the code focuses from now on counts as reached by the keyboard.
  await page.keyboard.press('Tab');
  const wrong = await page.evaluate(() => {
    const controls = document.querySelectorAll<HTMLElement>(
      'main :is(a, button, input, textarea, [tabindex="0"])',
    );
    return [...controls].flatMap((control) => {
      control.focus();
      if (document.activeElement !== control) return [];
      const isText = control.matches('textarea, input:not([type=radio], [type=range])');
      const hasFrame = getComputedStyle(control).outlineStyle !== 'none';
      return isText === hasFrame ? control.outerHTML.slice(0, 200) : [];
    });
  });
  expect(wrong).toEqual([]);
}
