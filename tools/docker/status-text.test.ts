import { afterAll, expect, test } from 'vitest';
import { i18n } from '#core/localization/i18n.ts';
import { dockerStatusText } from './status-text.ts';

afterAll(() => i18n.changeLanguage('en-US'));

test.each([
  ['Up 3 hours (healthy)', '已运行3小时 (健康)'],
  ['Exited (137) 2 weeks ago', '2周前退出（137）'],
  ['Restarting (1) 5 seconds ago', '5秒钟前退出（1），正在重启'],
  ['Created', '已创建'],
  ['Removal In Progress', 'Removal In Progress'],
])('%s: %s', async (status, chinese) => {
  await i18n.changeLanguage('en-US');
  expect(dockerStatusText(status)).toBe(status);
  await i18n.changeLanguage('zh-CN');
  expect(dockerStatusText(status)).toBe(chinese);
});
