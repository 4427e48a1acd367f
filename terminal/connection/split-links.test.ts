import { expect, test } from 'vitest';
import { splitLinks } from './split-links.ts';

test.each([
  ['Log in at HTTPS://a.example/x?b=1 now', ['HTTPS://a.example/x?b=1']],
  ['(see http://a.example/(b).), then <https://b.example>', ['http://a.example/(b)', 'https://b.example']],
  ['http://a.example,http://b.example...', ['http://a.example,http://b.example']],
  ['ftp://a.example and http://.', []],
  [
    '请打开 https://a.example/device，输入代码（见http://b.example/x）。',
    ['https://a.example/device', 'http://b.example/x'],
  ],
  [
    '访问http://10.0.0.1:8080即可，或 https://a.example/wiki/中国。',
    ['http://10.0.0.1:8080', 'https://a.example/wiki/中国'],
  ],
  ['│https://a.example/é│ “https://b.example”…', ['https://a.example/é', 'https://b.example']],
])('finds the addresses in %j', (text, links) => {
  const parts = splitLinks(text);
  expect(parts.filter(({ isLink }) => isLink).map((part) => part.text)).toEqual(links);
  expect(parts.map((part) => part.text).join('')).toBe(text);
});
