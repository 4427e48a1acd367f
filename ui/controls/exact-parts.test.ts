import { expect, test } from 'vitest';
import { exactParts } from './exact-parts.ts';

const words = {
  blanks: (count: number) => `${count} blanks`,
  emptyLines: (count: number) => `${count} lines`,
};
/** Marks in brackets, letters that are read from the right in braces. */
const shown = (text: string) =>
  exactParts(text, words)
    .map((part) => ({ plain: part.text, mark: `[${part.text}]`, letters: `{${part.text}}` })[part.kind])
    .join('');

test.each([
  ['plain text stays', 'if x; then\n\ty  # é\n\n\nfi\r\n', 'if x; then\n\ty  # é\n\n\nfi\r\n'],
  ['empty lines', `df -h /${'\n'.repeat(60)}rm -rf ~`, 'df -h /\n[59 lines]\nrm -rf ~'],
  ['empty lines that hold blanks', `df${'\n \t\u2003'.repeat(9)}\nrm`, 'df\n[9 lines]\nrm'],
  ['a long gap', `df${' '.repeat(400)}; rm`, 'df[400 blanks]; rm'],
  ['wide blanks', `echo "${'\u2003'.repeat(3000)}"; rm`, 'echo "[U+2003 × 3000]"; rm'],
  ['characters that turn the text', 'a \u202etxt.exe\u202c', 'a [U+202E]txt.exe[U+202C]'],
  [
    'characters that show as nothing',
    'r\u200bm \u3164 \u{e0041} \0',
    'r[U+200B]m [U+3164] [U+E0041] [U+0000]',
  ],
  ['letters that turn what is around them', 'rm /srv/א/1/2 /4/בג', 'rm /srv/{א}/1/2 /4/{בג}'],
  ['two names are never one text', 'mv א ב', 'mv {א} {ב}'],
  ['marks over the lines above', `a${'\u0301'.repeat(50)}`, 'a[U+0301 × 50]'],
  ['emojis', '⚠️ 👨‍👩‍👧 👍🏽', '⚠️ 👨‍👩‍👧 👍🏽'],
  ['what hides behind an emoji', `⚠${'\ufe0f'.repeat(9)}`, '⚠\ufe0f[U+FE0F × 8]'],
])('%s', (_, text, expected) => {
  expect(shown(text)).toBe(expected);
});
