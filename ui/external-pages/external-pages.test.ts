import { beforeEach, expect, test, vi } from 'vitest';
import type { Platform } from '#contract/platform.ts';
import { i18n } from '#core/localization/i18n.ts';
import { installPlatform } from '#platform/platform.ts';
import { confirmExternalLink } from './confirm-external-link.ts';
import { privacyPolicyUrl, termsOfUseUrl } from './legal-pages.ts';

const show = vi.fn();
const open = vi.fn();
const build = { websiteUrl: 'https://127.0.0.1', termsOfUseUrl: '' };

beforeEach(async () => {
  show.mockReset().mockResolvedValue('confirm');
  open.mockReset();
  await i18n.changeLanguage('en-US');
  installPlatform({ alerts: { show }, inAppBrowser: { open }, build } as unknown as Platform);
});

test('a link opens only after the user has seen where it leads', async () => {
  show.mockResolvedValueOnce('cancel');
  await confirmExternalLink('https://127.0.0.1/');
  expect(open).not.toHaveBeenCalled();

  await confirmExternalLink(' HTTPS://LocalHost/a b ');
  expect(show.mock.lastCall?.[0].message).toBe('localhost\n\nhttps://localhost/a%20b');
  expect(open).toHaveBeenCalledExactlyOnceWith('https://localhost/a%20b');

  open.mockRejectedValueOnce(new Error('no window'));
  await confirmExternalLink('https://127.0.0.1/');
  expect(show.mock.lastCall?.[0]).toMatchObject({ title: 'Could not open link', message: 'no window' });
});

test.each([
  'https://bank@127.0.0.1/',
  'https://:x@127.0.0.1/',
  'file:///etc/passwd',
  'javascript:alert(1)',
  'text',
])('%s is no link', async (text) => {
  await confirmExternalLink(text);
  expect(show).not.toHaveBeenCalled();
});

test('legal pages follow the language, and are missing where the build has no address', async () => {
  expect(privacyPolicyUrl()).toBe('https://127.0.0.1/privacy');
  await i18n.changeLanguage('zh-CN');
  expect(privacyPolicyUrl()).toBe('https://127.0.0.1/zh-cn/privacy');
  expect(termsOfUseUrl()).toBeNull();
  installPlatform({ build: { ...build, websiteUrl: '' } } as unknown as Platform);
  expect(privacyPolicyUrl()).toBeNull();
});
