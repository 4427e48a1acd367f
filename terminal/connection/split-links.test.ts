import { expect, test } from 'vitest';
import { splitLinks } from './split-links.ts';

test.each([
  ['Log in at HTTPS://a.example/x?b=1 now', ['HTTPS://a.example/x?b=1']],
  ['(see http://a.example/(b).), then <https://b.example>', ['http://a.example/(b', 'https://b.example']],
  ['http://a.example,http://b.example...', ['http://a.example,http://b.example']],
  ['ftp://a.example and http://.', []],
])('finds the addresses in %j', (text, links) => {
  const parts = splitLinks(text);
  expect(parts.filter(({ isLink }) => isLink).map((part) => part.text)).toEqual(links);
  expect(parts.map((part) => part.text).join('')).toBe(text);
});
