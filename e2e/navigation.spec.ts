import { expect, type Page, test } from '@playwright/test';
import { goBack } from './go-back.ts';

test.use({ baseURL: process.env.NAVIGATION_SAMPLE, reducedMotion: 'no-preference' });

test.beforeEach(async ({ page }) => {
  await page.goto('/');
  await expectFront(page, '/');
});

const front = (page: Page) => page.locator('[data-place=front]');
const press = (page: Page, name: string) => front(page).getByRole('button', { name, exact: true }).click();

/** Exactly these screens are open, the last one in front, and nothing moves any more. */
async function expectFront(page: Page, title: string, screensBelow = 0) {
  await expect(front(page).getByRole('heading')).toHaveText(title);
  await expect(page.locator('[data-place]')).toHaveCount(screensBelow + 1);
}

test('screens keep state, scrolling and focus while others cover them', async ({ page }) => {
  await press(page, 'Open screen');
  // Where somebody has come to who doesn't see it.
  await expect(front(page)).toBeFocused();
  await expect(page.locator('body > [aria-live]:not([role])')).toContainText('/host-form 1');
  await press(page, 'Count 0');
  const scroller = front(page).getByTestId('scroller');
  await scroller.evaluate((element) => element.scrollTo(0, 7));
  await press(page, 'Open screen');
  await expectFront(page, '/host-form 11', 2);

  await goBack(page);
  await expectFront(page, '/host-form 1', 1);
  await expect(front(page).getByRole('button', { name: 'Count 1' })).toBeVisible();
  await expect(front(page)).toContainText('Visits: 2');
  await expect(front(page).getByRole('button', { name: 'Open screen' })).toBeFocused();
  expect(await scroller.evaluate((element) => element.scrollTop)).toBe(7);
});

test('forward opens a closed screen again, and a reload shows all that was open @phone', async ({ page }) => {
  await press(page, 'Open screen');
  await press(page, 'Open screen');
  await expectFront(page, '/host-form 11', 2);
  await goBack(page);
  await expectFront(page, '/host-form 1', 1);
  await page.goForward();
  await expectFront(page, '/host-form 11', 2);
  await press(page, 'Open settings');
  await press(page, 'Rename screen');
  await press(page, 'Back');
  await expectFront(page, '/host-form renamed', 2);
  await page.waitForFunction('JSON.stringify(history.state).includes("renamed")');
  await page.reload();
  await expectFront(page, '/host-form renamed', 2);
  await press(page, 'Back');
  await expectFront(page, '/host-form 1', 1);
});

test('a reload that finds the state of an entry that was never added stays in the app @phone', async ({
  page,
}) => {
  for (const isOpen of [false, true]) {
    await page.evaluate((withSettings) => {
      const screens = withSettings ? [{ key: 'a', path: '/settings', parameters: {} }] : [];
      history.replaceState({ position: 2, open: { tabs: ['/'], screens } }, '');
    }, isOpen);
    await page.reload();
    await page.waitForFunction('history.state.position === 1');
    await expectFront(page, isOpen ? '/settings' : '/', isOpen ? 1 : 0);
    await press(page, 'Open screen');
    await page.waitForFunction((position) => history.state.position === position, isOpen ? 3 : 2);
    await goBack(page);
    await expectFront(page, isOpen ? '/settings' : '/', isOpen ? 1 : 0);
    if (isOpen) await goBack(page);
    await expectFront(page, '/');
  }
});

test('a screen that only another version had leads home, also forward @phone', async ({ page }) => {
  await press(page, 'Open screen');
  await page.waitForFunction('history.state.position === 2');
  await page.evaluate(() => {
    const screens = [{ key: 'a', path: '/last-year', parameters: {} }];
    history.replaceState({ position: 2, open: { tabs: ['/'], screens } }, '');
  });
  await goBack(page);
  await expectFront(page, '/');
  await page.goForward();
  await page.waitForFunction('history.state.position === 1');
  await expectFront(page, '/');
  await page.evaluate(() => history.replaceState({ open: { tabs: ['/last-year'], screens: [] } }, ''));
  await page.reload();
  await expectFront(page, '/');
});

test('screens opened and closed faster than they slide end up in order @wide', async ({ page }) => {
  await press(page, 'Open screen');
  await press(page, 'Open screen');
  await press(page, 'Back');
  await press(page, 'Open settings');
  await press(page, 'Open screen');
  await expectFront(page, '/host-form 1', 3);
  await press(page, 'Back');
  await press(page, 'Back');
  await expectFront(page, '/host-form 1', 1);
  await goBack(page);
  await expectFront(page, '/');
});

test('a screen can take the place of others @phone', async ({ page }) => {
  await press(page, 'Open settings');
  await press(page, 'Count 0');
  await press(page, 'Open screen');
  await press(page, 'Open screen');
  await press(page, 'Replace screen');
  await expectFront(page, '/host-form replaced', 3);
  await press(page, 'Dismiss to settings');
  await expectFront(page, '/settings', 1);
  await expect(front(page).getByRole('button', { name: 'Count 1' })).toBeVisible();
  await goBack(page);
  await expectFront(page, '/');
});

test('back closes an open layer before the screen below it', async ({ page }) => {
  const layer = page.getByRole('dialog', { name: 'Layer' });
  await press(page, 'Open settings');
  await press(page, 'Open layer');
  await page.waitForFunction('history.state.position === 3');
  await goBack(page);
  await expect(layer).toBeHidden();
  await expectFront(page, '/settings', 1);

  await press(page, 'Open layer');
  await layer.getByRole('button').click();
  await expectFront(page, '/host-form from layer', 2);
  await page.waitForFunction('history.state.position === 3');
  await goBack(page);
  await expectFront(page, '/settings', 1);
  await expect(layer).toBeHidden();
});

test('what opens while a slow browser goes back stays open, until the user goes back @phone', async ({
  page,
}) => {
  const layer = page.getByRole('dialog', { name: 'Layer' });
  await page.clock.install();
  await press(page, 'Open settings');
  await press(page, 'Open screen');
  await page.waitForFunction('history.state.position === 3');
  await page.evaluate(() => {
    const back = navigation.back.bind(navigation);
    navigation.back = () => {
      Object.assign(window, { arrive: back });
      return {};
    };
  });
  await press(page, 'Back');
  await expectFront(page, '/settings', 1);
  await page.waitForFunction('window.arrive');
  await press(page, 'Open layer');
  await page.clock.fastForward('10:00');
  await page.evaluate('arrive()');
  // Its own entry comes once the browser has arrived.
  await page.waitForFunction('history.state.position === 3 && history.state.open.screens.length === 1');
  await expect(layer).toBeVisible();
  await goBack(page);
  await expect(layer).toBeHidden();
  await expectFront(page, '/settings', 1);
});

test('a browser that refuses to go back once leaves the history in order @phone', async ({ page }) => {
  await press(page, 'Open settings');
  await press(page, 'Open screen');
  await page.waitForFunction('history.state.position === 3');
  await page.evaluate(() => {
    const back = navigation.back.bind(navigation);
    navigation.back = () => {
      navigation.back = back;
      Object.assign(window, { hasRefused: true });
      return { committed: Promise.reject(new DOMException('busy', 'InvalidStateError')) };
    };
  });
  await press(page, 'Back');
  await page.waitForFunction('window.hasRefused');
  await expectFront(page, '/settings', 1);
  await goBack(page);
  await expectFront(page, '/');
  await page.waitForFunction('history.state.position === 1 && navigation.currentEntry.index === 0');
});

test('a back that was pressed before a layer opened closes neither it nor what it covers @wide', async ({
  page,
}) => {
  const layer = page.getByRole('dialog', { name: 'Layer' });
  await press(page, 'Open settings');
  await page.waitForFunction('history.state.position === 2');
  // The page is busy when the user goes back, and opens a layer before it hears of that.
  const browser = await page.context().newCDPSession(page);
  const { currentIndex, entries } = await browser.send('Page.getNavigationHistory');
  await page.route('**/busy', async (route) => {
    await browser.send('Page.navigateToHistoryEntry', { entryId: entries[currentIndex - 1]?.id ?? 0 });
    await route.fulfill({ body: '' });
  });
  await front(page)
    .getByRole('button', { name: 'Open layer' })
    .evaluate((opener: HTMLElement) => {
      const waiting = new XMLHttpRequest();
      waiting.open('GET', '/busy', false);
      waiting.send();
      opener.click();
    });
  await page.waitForFunction('history.state.position === 1');
  await expect(layer).toBeVisible();
  await expectFront(page, '/settings', 1);
});

test('tabs keep their state, and back leads through them', async ({ page }) => {
  const tab = (name: string) => page.getByRole('navigation').getByRole('button', { name });
  await press(page, 'Count 0');
  await tab('Sessions').click();
  await expectFront(page, '/sessions');
  await tab('More').click();
  await press(page, 'Open settings');
  await expectFront(page, '/settings', 1);
  await goBack(page);
  await expect(tab('More')).toHaveAttribute('aria-current', 'page');
  await goBack(page);
  await expectFront(page, '/sessions');
  await goBack(page);
  await expectFront(page, '/');
  await expect(front(page).getByRole('button', { name: 'Count 1' })).toBeVisible();
});

test('a failing screen leaves the others alone @wide', async ({ page }) => {
  await press(page, 'Open failing screen');
  await expect(front(page)).toContainText('This screen could not be shown');
  await press(page, 'Back');
  await expectFront(page, '/');
});

test('a swipe from the left edge closes a screen that allows it @phone', async ({ page }) => {
  await press(page, 'Open screen');
  await expectFront(page, '/host-form 1', 1);
  await swipeFromEdge(page, 100);
  await expectFront(page, '/host-form 1', 1);
  await press(page, 'Open transit screen');
  await expectFront(page, '/diagnostics', 2);
  await swipeFromEdge(page, 300);
  await expectFront(page, '/diagnostics', 2);
  await press(page, 'Back');
  await expectFront(page, '/host-form 1', 1);
  await swipeFromEdge(page, 300);
  await expectFront(page, '/');
});

test('nothing slides for those who want less motion @phone', async ({ page }) => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await press(page, 'Open screen');
  expect(await front(page).evaluate((screen) => screen.getAnimations().length)).toBe(0);
  await expectFront(page, '/host-form 1', 1);
});

async function swipeFromEdge(page: Page, distance: number) {
  const session = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });
  await touch('touchStart', [{ x: 5, y: 500 }]);
  for (let step = 1; step <= 10; step++) {
    await touch('touchMove', [{ x: 5 + (distance * step) / 10, y: 500 }]);
    await page.waitForTimeout(30);
  }
  await touch('touchEnd', []);
}
