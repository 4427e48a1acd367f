import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { Text } from '#ui/controls/text.tsx';
import { FactList } from './fact-list.tsx';

const long = 'x'.repeat(1_000_000);

test.each([
  ['a name in a row', createElement(Text, { lines: 1 }, long)],
  ['a fact', createElement(FactList, { facts: [['image', long]] })],
  ['a fact that leads on', createElement(FactList, { facts: [['path', long, () => {}]] })],
])('of %s only as much is laid out as somebody reads', (_, element) => {
  expect(renderToStaticMarkup(element).length).toBeLessThan(20_000);
});
