/*
 * Checks that the two text tables match, and that lookup, language changes and the formatting of
 * dates and sizes behave at their edges. The tests share the one `i18n` object, so its language
 * carries over from test to test and a test that changes it has to set it back.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { i18n } from './i18n.ts';
import { localeFormat } from './locale-format.ts';
import { normalizeLocale } from './locales.ts';
import type { TextKey } from './text-key.ts';
import enUS from './texts/en-US.ts';
import zhCN from './texts/zh-CN.ts';

beforeAll(() => i18n.changeLanguage('en-US'));

test('both languages have the same texts with the same placeholders', () => {
  const { one, other: english } = formsOf(placeholdersByKey(enUS));
  // Chinese keys are compared as they stand, so one with a plural suffix would fail here.
  expect(placeholdersByKey(zhCN)).toEqual(english);
  // A singular text may leave out a placeholder, such as the count, but may not have one that the
  // plural lacks.
  for (const [key, names] of Object.entries(one))
    expect(english[key], key).toEqual(expect.arrayContaining(names));
  // Two empty tables would be equal too, so a minimum shows that texts were really found.
  expect(Object.keys(english).length).toBeGreaterThan(2286);
});

test('a key finds its text, with the values as they are', () => {
  expect(i18n.t('common:counts.host', { count: 1 })).toBe('1 host');
  expect(i18n.t('common:counts.host', { count: 0 })).toBe('0 hosts');
  expect(i18n.t('common:counts.host', { count: 1.5 })).toBe('1.5 hosts');
  expect(i18n.t('hosts:confirmations.deleteDescription', { name: '<b>$& & "{{name}}"' })).toContain(
    'Delete “<b>$& & "{{name}}"”?',
  );
  // @ts-expect-error A misspelt key does not compile, and shows its path at worst.
  expect(i18n.t('common:actions.cancle')).toBe('actions.cancle');
  // A group of texts is no text, and what every object inherits, like `toString`, doesn't count as
  // a key.
  expect(['common:counts.host', 'common:actions', 'common:toString', 'nothing'].map(i18n.has)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test('the newest choice of a language wins, and shown texts hear of it', async () => {
  const listener = vi.fn();
  const unlisten = i18n.listen(listener);
  // Both changes start before either table has loaded. The first then sees a newer one and gives
  // up, so the listener hears only of Chinese.
  await Promise.all([i18n.changeLanguage('en-US'), i18n.changeLanguage('zh-CN')]);
  expect([i18n.language, i18n.t('common:counts.host', { count: 1 })]).toEqual(['zh-CN', '1 台主机']);
  expect(localeFormat.formatDateTime(new Date(2025, 0, 5, 15, 4, 5))).toBe('2025年1月5日 15:04:05');
  expect(localeFormat.formatDateTime(8.7e15)).toBe('时间未知');
  unlisten();
  await i18n.changeLanguage('en-US');
  expect(listener).toHaveBeenCalledOnce();
});

test('every Chinese locale is shown in Chinese, any other in English', () => {
  expect(['zh', 'ZH-tw', 'zh-Hant-HK', 'en-GB', 'ja-JP', '', undefined].map(normalizeLocale)).toEqual([
    ...Array(3).fill('zh-CN'),
    ...Array(4).fill('en-US'),
  ]);
});

// The unit is chosen before rounding: 1,048,575 bytes are just under 1,024 KB and stay in KB. One
// decimal is shown only below 10, so 10,239 bytes, or 9.999 KB, round to 10. TB is the last unit,
// hence 1,024 TB.
test.each([
  [Number.NaN, '0 B'],
  [-5, '0 B'],
  [0.4, '0 B'],
  [0.5, '1 B'],
  [1023, '1,023 B'],
  [1024, '1 KB'],
  [1536, '1.5 KB'],
  [10_239, '10 KB'],
  [1_048_575, '1,024 KB'],
  [1_048_576, '1 MB'],
  [1024 ** 5, '1,024 TB'],
])('%d bytes are shown as %s', (bytes, size) => {
  expect(localeFormat.formatFileSize(bytes)).toBe(size);
});

/** Chinese needs no form for one. */
function formsOf(table: Record<string, string[]>) {
  const forms: Record<'one' | 'other', typeof table> = { one: {}, other: {} };
  for (const [key, names] of Object.entries(table)) {
    // `counts.host_one` goes to `one` as `counts.host`; a key without a suffix goes to `other`.
    forms[key.endsWith('_one') ? 'one' : 'other'][key.replace(/_(one|other)$/, '')] = names;
  }
  return forms;
}

/**
 * Walks the nested table down to dotted keys. Names are sorted and counted once, as languages may
 * order or repeat them differently.
 */
function placeholdersByKey(table: object, prefix = ''): Record<TextKey | string, string[]> {
  return Object.assign(
    {},
    ...Object.entries(table).map(([name, value]) =>
      typeof value === 'string'
        ? { [prefix + name]: [...new Set(value.match(/{{\w+}}/g))].sort() }
        : placeholdersByKey(value, `${prefix}${name}.`),
    ),
  );
}
