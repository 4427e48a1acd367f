import { createObserved } from '#platform/observed.ts';
import {
  normalizeTerminalPreferences,
  type TerminalPreferences,
} from '#session/terminal-preferences/terminal-preferences.ts';
import { readCookie, writeCookie } from '#ui/page-cookies.ts';

type Lettering = Pick<TerminalPreferences, 'fontSize' | 'lineHeight'>;

const cookies = { fontSize: 'velmora-font-size', lineHeight: 'velmora-line-height' };
const fields = Object.keys(cookies) as (keyof Lettering)[];

/** How large letters stand on this screen. Until it is chosen here, the host's preferences hold, from when they were kept there. */
export const browserLettering = createObserved<Partial<Lettering>>(readLettering());

/** Takes what belongs to this browser out of a change. The rest is for the host. */
export function saveBrowserLettering({
  fontSize,
  lineHeight,
  ...others
}: Partial<TerminalPreferences>): Partial<TerminalPreferences> {
  const change = { fontSize, lineHeight };
  for (const field of fields) if (change[field]) writeCookie(cookies[field], String(change[field]));
  browserLettering.set(readLettering());
  return others;
}

function readLettering(): Partial<Lettering> {
  const kept = fields.flatMap((field) => {
    const value = Number(readCookie(cookies[field]));
    return value ? [[field, normalizeTerminalPreferences({ [field]: value })[field]]] : [];
  });
  return Object.fromEntries(kept);
}
