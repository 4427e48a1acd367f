import type { Unlisten } from '#contract/listen.ts';
import type { AppLocale } from './locales.ts';
import type { TextKey } from './text-key.ts';

/** Fill the text's placeholders. `count` also chooses the form of a text that has several: `host_one`, `host_other`. */
export type TextValues = Readonly<Record<string, string | number>>;

type TextGroup = { [name: string]: string | TextGroup };

/** Only the language in use is loaded. */
const tables: Record<AppLocale, () => Promise<{ default: TextGroup }>> = {
  'en-US': () => import('./texts/en-US.ts'),
  'zh-CN': () => import('./texts/zh-CN.ts'),
};

let language: AppLocale = 'en-US';
let texts: TextGroup = {};
let pluralForms = new Intl.PluralRules(language);
let lastChange = 0;
const listeners = new Set<() => void>();

/** The app's texts. They are there after the first `changeLanguage`, which the start of page, host or test awaits. */
export const i18n = {
  get language(): AppLocale {
    return language;
  },

  t(key: TextKey, values?: TextValues): string {
    return findText(key, values) ?? key.slice(key.indexOf(':') + 1);
  },

  /** For keys that come from outside the code. */
  has(key: string): key is TextKey {
    return findText(key) !== null;
  },

  async changeLanguage(next: AppLocale): Promise<void> {
    const change = ++lastChange;
    const table = await tables[next]();
    // Another change has come between, or there is none.
    if (change !== lastChange || texts === table.default) return;
    language = next;
    texts = table.default;
    pluralForms = new Intl.PluralRules(language);
    for (const listener of listeners) listener();
  },

  /** Reports each change of the language. */
  listen(listener: () => void): Unlisten {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};

function findText(key: string, values: TextValues = {}): string | null {
  const [namespace = '', path = ''] = key.split(':', 2);
  const steps = [namespace, ...path.split('.')];
  const text = textAt(steps, '') ?? textAt(steps, `_${pluralForms.select(Number(values.count ?? 0))}`);
  return text?.replace(/{{(\w+)}}/g, (placeholder, name) => String(values[name] ?? placeholder)) ?? null;
}

function textAt(steps: string[], suffix: string): string | null {
  let node: string | TextGroup | undefined = texts;
  for (const [index, step] of steps.entries()) {
    if (typeof node !== 'object') return null;
    const name: string = index === steps.length - 1 ? step + suffix : step;
    node = Object.hasOwn(node, name) ? node[name] : undefined;
  }
  return typeof node === 'string' ? node : null;
}
