import { expect, test } from 'vitest';
import { listenText } from './rule-texts.ts';

test.each([
  ['0.0.0.0', 'Web: prod:80'],
  [undefined, 'Web: prod:80'],
  ['127.0.0.1', '127.0.0.1:80'],
  ['::1', '[::1]:80'],
])('a server that is asked to listen at %s is shown as %s', (listenHost, shown) => {
  const rule = { id: 'r', name: 'R', type: 'remote', hostId: 'h', localPort: 80, listenHost } as never;
  expect(listenText(rule, null, 'Web: prod')).toBe(shown);
});
