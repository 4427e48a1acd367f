import { i18n } from '#core/localization/i18n.ts';
import { loadDirectly } from './leftovers.ts';
import type { Message } from './message-page.ts';

const whereToLook =
  'Open the address that Velmora prints where it was started: a new one stands there now if the last one was used. ' +
  'Nothing to see there? Run ./start there once more: Velmora goes on, and shows a new one.';

/** Of what follows from the app itself. */
const inAppLanguage = (page: 'signedIn' | 'strayReturn'): Message => ({
  title: i18n.t(`navigation:signInPages.${page}Title`),
  text: i18n.t(`navigation:signInPages.${page}`),
});

/** What the host says in pages of its own. */
export const messages = {
  stranger: { title: 'Velmora is running', text: whereToLook },
  locked: {
    title: 'Your keyring is locked',
    text: `Velmora keeps its login there. Unlock it, then <a href="/">open Velmora</a>. If you can't: ${whereToLook}`,
  },
  intercepted: {
    title: 'Loading Velmora again …',
    text: 'Another program has left a worker in this browser that stood in between.',
    script: loadDirectly,
  },
  foreign: { title: 'This request is not allowed', text: 'Velmora answers only to its own page.' },
  missing: { title: 'Nothing is here', text: '<a href="/">Open Velmora</a>' },
  notBuilt: {
    title: 'The page has not been built yet',
    text: 'Run <code>npm run build</code> in the folder of Velmora, then load this page again.',
  },
  failed: { title: 'Something went wrong', text: 'The reason stands where Velmora was started.' },
  get signedIn() {
    return inAppLanguage('signedIn');
  },
  get strayReturn() {
    return inAppLanguage('strayReturn');
  },
  shownElsewhere: {
    title: 'Velmora is already open',
    text: 'Its page shows your terminal now. Was it this one? <a href="/active-terminal">Open it again</a>',
  },
  ask: (path: string): Message => ({
    title: 'Open Velmora?',
    text: `Another site has led you here. If Velmora is open in another tab, it moves here with its sessions. <a href="${path}">Open Velmora</a>`,
  }),
} satisfies Record<string, Message | ((path: string) => Message)>;
