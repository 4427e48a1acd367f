/*
 * Checks the plain text of Markdown, how long texts are cut into pieces, and that costly texts are
 * read in time. The cutting must lose nothing and leave earlier pieces alone as a text grows,
 * because pieces are otherwise drawn anew while an answer comes in.
 */
import { expect, test } from 'vitest';
import { worked } from '#lab/fuzz/longest-turn.ts';
import { markdownPlainText } from './markdown-plain-text.ts';
import { splitMarkdown, splitMore } from './split-markdown.ts';

test.each([
  ['', ''],
  ['# One\n\nTwo **three** ~~four~~ _five_\\*\n', 'One\n\nTwo three four five*'],
  ['[a](http://b) <http://c> ![d](http://e) ![](http://f)', 'a (http://b) http://c d (http://e) http://f'],
  ['3. a\n4. b\n\n- [x] c\n- [ ] d', '3. a\n4. b\n\n• [x] c\n• [ ] d'],
  ['- a\n  - b\n  - c\n- d', '• a\n• b\n• c\n• d'],
  ['| a | b |\n|---|---|\n| 1 | `2` |\n| 3 | 4 |', 'a\tb\n1\t2\n3\t4'],
  ['```js\nif (a)\n  b &amp; c\n```\nThen &amp; `&lt;`', 'if (a)\n  b &amp; c\n\nThen & &lt;'],
  [
    '**注意：**看 https://a.example/x，再**`a`(b)**后用**“c”**。',
    '注意：看 https://a.example/x，再a(b)后用“c”。',
  ],
  ['删除*.log、*-old和*-bak，/var/*/a与/srv/*/b。', '删除*.log、*-old和*-bak，/var/*/a与/srv/*/b。'],
  ["https://a.example/it's?b=*", "https://a.example/it's?b=*"],
  ['<b>x</b>\n\n---\n\n> quote', '<b>x</b>\n\n\nquote'],
])('plain text of %j', (markdown, expected) => {
  expect(markdownPlainText(markdown)).toBe(expected);
});

/**
 * 8 times 25 characters and two line ends make 202, so `prose` has 40,400: more than the 30,000
 * that `lexMarkdown` gives to the lexer at once.
 */
const paragraph = `${'Some words of an answer. '.repeat(8)}\n\n`;
const texts = {
  prose: paragraph.repeat(200),
  code: `${paragraph}\`\`\`sh\n${'echo\n\n'.repeat(5000)}\`\`\`\n\n${paragraph.repeat(40)}`,
  list: '- an item of a long list\n'.repeat(2000),
  'one line': 'word '.repeat(40_000),
  'no spaces': 'x'.repeat(100_000),
  'nested lists': Array.from({ length: 400 }, (_, depth) => `${' '.repeat(depth * 2)}- x`).join('\n'),
};

test.each(Object.entries(texts))('long %s is cut into pieces that grow at the end only', (_, text) => {
  const pieces = splitMarkdown(text);
  expect(pieces.map((piece) => piece.text).join('')).toBe(text);
  expect(pieces.length).toBeGreaterThan(3);
  // Half of the text can end amid a word or a block, as an answer does while it arrives.
  const half = Math.floor(text.length / 2);
  const before = splitMarkdown(text.slice(0, half));
  const grown = splitMore(before, text.slice(half));
  // The last piece was still open and may change; all before it must stay equal.
  expect(grown.slice(0, before.length - 1)).toEqual(before.slice(0, -1));
  expect(grown.map((piece) => piece.text).join('')).toBe(text);
});

test('a long table keeps its head, which is copied once', () => {
  const rows = Array.from({ length: 2000 }, (_, index) => `| ${index} | some words |\n`);
  const pieces = splitMarkdown(`| n | w |\n|---|---|\n${rows.join('')}`);
  expect(pieces.length).toBeGreaterThan(3);
  // Tables are the exception to pieces that join to the original text: each has the head again.
  for (const { text } of pieces) expect(text.startsWith('| n | w |\n|---|---|\n| ')).toBe(true);
  // The input has the head once, from the first piece, followed by all rows. It is long enough to
  // be cut again, so the head is repeated inside and must still come out once.
  const lines = markdownPlainText(pieces.map(({ text }) => text)[0] + rows.join('')).split('\n');
  expect(lines.filter((line) => line === 'n\tw')).toHaveLength(1);
});

test('long code is copied without its frame', () => {
  // 54,999 characters, again too many for the lexer at once. The stars have to survive, as they
  // mark nothing in code.
  const code = 'echo **a**\n'.repeat(5000).trim();
  expect(markdownPlainText(`Run:\n\n\`\`\`sh\n${code}\n\`\`\`\n\nThen go.`)).toBe(
    `Run:\n\n${code}\n\nThen go.`,
  );
});

test('an answer made to hold up the page is read in time', () => {
  const start = worked();
  // The sample of cells would make 1200 columns by 3000 rows, 3.6 million, where
  // `PatientTokenizer` gives up beyond 20,000 and the text comes back as it is.
  for (const text of [
    texts['nested lists'],
    `a|b\n${' '.repeat(100_000)}x|\n${'a '.repeat(2000)}`,
    ...['> '.repeat(5000), `${'- '.repeat(5000)}a`, '['.repeat(50_000), '**a '.repeat(20_000)],
    `${'**a *b '.repeat(1700)} c* d**`,
    ']~0'.repeat(4000),
    '1) '.repeat(5000),
    // No block of code begins here, whatever it looks like.
    `a\n    \`\`\`\n${'a<!--'.repeat(100_000)}`,
    // Few words make millions of cells.
    `${'|a'.repeat(1200)}\n${'|-'.repeat(1200)}\n${'a\n'.repeat(3000)}`,
  ]) {
    markdownPlainText(text);
  }
  // Times the cutting alone, on lines with long runs of blanks.
  splitMarkdown(`${' '.repeat(300)}-${' '.repeat(600)}x|\n`.repeat(100));
  // One limit for all samples together, not for each.
  expect(worked() - start).toBeLessThan(2000);
});
