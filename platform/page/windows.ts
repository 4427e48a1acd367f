import { hostAddress } from '#contract/host-addresses.ts';
import type { InAppBrowser } from '#contract/platform/web.ts';

/** Asks the user with a button: a browser opens a window only soon after a tap. False: the user doesn't want it. */
export type AskToOpen = (url: string) => Promise<boolean>;

export function createInAppBrowser(askToOpen: AskToOpen): InAppBrowser {
  return {
    async open(url) {
      await openWindow(url, askToOpen);
      await new Promise((resolve) => addEventListener('focus', resolve, { once: true }));
    },
  };
}

/**
 * The page stays open after the sign-in and says that it can be closed: cut off from us, it isn't ours to close. It begins
 * at the address where it ends, which gets cleared by that.
 */
export async function openSignInPage(
  id: string,
  url: string,
  askToOpen: AskToOpen,
  done: AbortSignal,
  onOpened: () => void,
): Promise<void> {
  const beginning = `http://127.0.0.1:${location.port}${hostAddress.signIn}${id}`;
  const page = await openWindow(url, askToOpen, beginning);
  onOpened();
  await new Promise<void>((resolve) => {
    if (done.aborted) resolve();
    // Some sign-in pages make themselves look closed to us. Then the user is still there, and not here.
    const watch = setInterval(() => {
      if (page.closed && document.hasFocus()) resolve();
    }, 1000);
    done.addEventListener('abort', () => {
      clearInterval(watch);
      resolve();
    });
  });
}

async function openWindow(url: string, askToOpen: AskToOpen, beginning = url): Promise<Window> {
  if (!/^https?:$/.test(new URL(url).protocol)) throw new Error(`This is no web page: ${url}`);
  const page = open() ?? ((await askToOpen(url)) ? open() : null);
  if (!page) throw new Error('The browser has not opened the page.');
  // The foreign page must not be able to lead this one elsewhere.
  page.opener = null;
  page.location.replace(beginning);
  returnCalmly();
  return page;
}

/** That page may close itself between two keys or clicks of its user: the rest must not go to a terminal or button here. */
function returnCalmly(): void {
  const watch = new AbortController();
  const calm = () => {
    watch.abort();
    (document.activeElement as HTMLElement | null)?.blur();
    document.body.inert = true;
    // Counted from when something is seen: the question before that page may give the focus back only now.
    requestAnimationFrame(() =>
      setTimeout(() => {
        document.body.inert = false;
      }, 600),
    );
  };
  // Chromium may tell this first. Firefox gives the focus back to its element after it.
  addEventListener('focus', calm, watch);
  document.addEventListener('visibilitychange', () => document.hidden || calm(), watch);
}
