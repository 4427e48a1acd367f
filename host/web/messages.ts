import type { IncomingMessage, ServerResponse } from 'node:http';
import { languageCookie } from '#core/appearance/appearance.ts';
import { type AppLocale, normalizeLocale, supportedLocales } from '#core/localization/locales.ts';
import english from '#core/localization/texts/en-US.ts';
import chinese from '#core/localization/texts/zh-CN.ts';
import { loadDirectly } from './leftovers.ts';
import { sendBarePage } from './message-page.ts';

const pages = { 'en-US': english.hostPages, 'zh-CN': chinese.hostPages } satisfies Record<AppLocale, object>;

/** For the app's page: what its browser lacks makes it fail before it has words for that. Once the app is drawn, this goes. */
export const tellFailedStart = `for (const type of ['error', 'unhandledrejection']) addEventListener(type, () => {
  if (document.body.innerText.trim()) return;
  const [english, chinese] = ${JSON.stringify([english.hostPages.failedStart, chinese.hostPages.failedStart])};
  const { title, text } = /^zh/i.test(navigator.language) ? chinese : english;
  document.querySelector('#root').innerHTML = '<div role="alert" style="padding: 1.5em"><h1>' + title + '</h1>' + text + '</div>';
});`;

interface MessageOptions {
  /** Without it, the one of the browser that asks. */
  language?: AppLocale;
  /** Where the page leads. */
  path?: string;
}

/** What the host says in pages of its own. */
export function sendMessage(
  response: ServerResponse,
  status: number,
  name: keyof typeof english.hostPages,
  { language = languageOf(response.req), path = '/' }: MessageOptions = {},
): void {
  const { title, text } = pages[language][name];
  const script = name === 'intercepted' ? loadDirectly : '';
  sendBarePage(response, status, { language, title, text: text.replace('{{path}}', path), script });
}

/** As the user has chosen it in the app, or as his browser prefers it. */
function languageOf({ headers }: IncomingMessage): AppLocale {
  const cookies = headers.cookie?.split('; ') ?? [];
  const chosen = supportedLocales.find((locale) => cookies.includes(`${languageCookie}=${locale}`));
  return chosen ?? normalizeLocale(headers['accept-language']);
}
