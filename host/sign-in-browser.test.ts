/*
 * Drives the sign-in browser through the real list of page requests, with a simulated page whose
 * windows are records that a test closes or fails by hand. A sign-in passes from `begin` through
 * that list to the page's `open`, and ends by a return address, its window or its signal. Browser
 * and windows are shared by the tests, so states differ and windows are counted from what was
 * there before.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { answerHost } from '#core/answer-host.host.ts';
import { followPageRequests, pageRequests } from '#core/page-requests.ts';
import { createSignInBrowser } from './sign-in-browser.ts';

const browser = createSignInBrowser();
const windows: { url: string; close: () => void; fail: (reason: Error) => void }[] = [];
const loadPage = () =>
  followPageRequests({
    answer: answerHost,
    open(url, done, onOpened) {
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      windows.push({ url, close: resolve, fail: reject });
      done.addEventListener('abort', () => resolve());
      onOpened();
      return promise;
    },
  });
beforeAll(loadPage);

/** Begins one, and waits until its window is open. */
async function begin(state: string, signal?: AbortSignal) {
  // Taken before the sign-in opens, so it keeps the origin of this moment, whatever `leadBackTo`
  // says later.
  const address = browser.returnAddress('authorize');
  const before = windows.length;
  const result = browser.open(`https://account.example/${state}`, address, state, signal);
  await vi.waitFor(() => expect(windows.length).toBe(before + 1));
  // The promise travels inside an object: returned bare, the async function would wait for it, and
  // no test could go on to end the sign-in.
  return { result, address, window: windows[before] as (typeof windows)[number] };
}

test('a sign-in ends with its own return alone, which leads to where the page was opened', async () => {
  browser.leadBackTo('http://localhost:1234');
  const { result, address } = await begin('mine');
  browser.leadBackTo('http://127.0.0.1:7422');
  expect(address).toBe('http://localhost:1234/return/authorize');
  // The order counts. Two refusals leave the sign-in waiting, the third return is cut at "~" to
  // "mine" and takes it, and the fourth finds nothing left.
  const returns: [address: string, isTaken: boolean][] = [
    [`${address}?state=other`, false],
    ['http://127.0.0.1:7422/return/authorize?state=mine', false],
    [`${address}?state=mine~facts&code=1`, true],
    [`${address}?state=mine`, false],
  ];
  for (const [url, isTaken] of returns) expect.soft(browser.takeReturn(new URL(url))).toBe(isTaken);
  expect(await result).toEqual({ type: 'success', url: `${address}?state=mine~facts&code=1` });
  expect(pageRequests.get()).toEqual([]);
});

test('it ends when the user closes the window, when the app gives it up, and when no window opens', async () => {
  const closed = await begin('closed');
  closed.window.close();
  expect(await closed.result).toEqual({ type: 'cancel' });

  const giveUp = new AbortController();
  const left = await begin('left', giveUp.signal);
  giveUp.abort();
  expect(await left.result).toEqual({ type: 'dismiss' });
  expect(browser.takeReturn(new URL(`${left.address}?state=left`))).toBe(false);

  const blocked = await begin('blocked');
  blocked.window.fail(new Error('blocked'));
  await expect(blocked.result).rejects.toThrow('has not opened');
});

test('the next page finds it and opens no second window', async () => {
  const { result, address } = await begin('reloaded');
  await vi.waitFor(() => expect(pageRequests.get()).toMatchObject([{ isOpened: true }]));
  const before = windows.length;
  loadPage();
  expect(windows.length).toBe(before);
  expect(browser.takeReturn(new URL(`${address}?state=reloaded`))).toBe(true);
  expect(await result).toMatchObject({ type: 'success' });
});
