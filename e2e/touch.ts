import type { Page } from '@playwright/test';

export interface Point {
  x: number;
  y: number;
}

/** Puts fingers on the page, moves each to its end in a few steps, and lifts them. */
export async function touch(
  page: Page,
  fingers: { from: Point; to?: Point }[],
  { hold = 0, restAtEnd = 0 } = {},
): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', part: number) =>
    browser.send('Input.dispatchTouchEvent', {
      type,
      touchPoints:
        type === 'touchEnd'
          ? []
          : fingers.map(({ from, to = from }, id) => ({
              id,
              x: from.x + (to.x - from.x) * part,
              y: from.y + (to.y - from.y) * part,
            })),
    });
  await send('touchStart', 0);
  await page.waitForTimeout(hold);
  const steps = fingers.some(({ to }) => to) ? 8 : 0;
  for (let step = 1; step <= steps; step++) await send('touchMove', step / steps);
  await page.waitForTimeout(restAtEnd);
  await send('touchEnd', 1);
  await browser.detach();
}

/** Also on a busy machine both taps follow each other at once. */
export async function tapTwice(page: Page, at: Point): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const send = (type: 'touchStart' | 'touchEnd') =>
    browser.send('Input.dispatchTouchEvent', { type, touchPoints: type === 'touchStart' ? [at] : [] });
  await Promise.all([send('touchStart'), send('touchEnd'), send('touchStart'), send('touchEnd')]);
  await browser.detach();
}

/** Twelve taps, of which each says that it comes 0.2 s after the one before, however long a busy machine takes. */
export async function tapOn(page: Page, at: Point): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const began = Date.now();
  for (let time = began; time < began + 2400; time += 200) {
    const send = (type: 'touchStart' | 'touchEnd', touchPoints: Point[]) =>
      browser.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: time / 1000 });
    await Promise.all([send('touchStart', [at]), send('touchEnd', [])]);
    await page.waitForTimeout(200);
  }
  await browser.detach();
}
