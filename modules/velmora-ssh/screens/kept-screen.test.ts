import headless from '@xterm/headless';
import { expect, test } from 'vitest';
import { createKeptScreen } from './kept-screen.ts';

const size = { cols: 20, rows: 5 };

/** All that a terminal holds, its styles and the state of its cursor included. */
async function contentAfter(...texts: string[]) {
  const terminal = new headless.Terminal({ ...size, scrollback: 100, allowProposedApi: true });
  for (const text of texts) await new Promise<void>((resolve) => terminal.write(text, resolve));
  const { normal, active } = terminal.buffer;
  const cell = normal.getNullCell();
  const lines = [normal, active].flatMap((buffer) =>
    Array.from({ length: buffer.length }, (_, row) =>
      Array.from({ length: terminal.cols }, (_, column) => {
        buffer.getLine(row)?.getCell(column, cell);
        const styles = [
          cell.getFgColor(),
          cell.getBgColor(),
          cell.isBold(),
          cell.isInverse(),
          cell.isUnderline(),
        ];
        return `${cell.getChars() || ' '}${cell.isAttributeDefault() ? '' : styles}`;
      }).join(''),
    ),
  );
  return { lines, type: active.type, cursor: [active.cursorX, active.cursorY], modes: terminal.modes };
}

const lines = (count: number) => Array.from({ length: count }, (_, index) => `line ${index}\r\n`).join('');

test.each<[string, string, string]>([
  ['a prompt below a history', `${lines(50)}\x1b[1;32m$\x1b[m ls`, ' -l\r\n'],
  [
    'colours to the edge, wrapped and wide characters',
    '\x1b[44m\x1b[K中文中文中文中文中文中文\x1b[m\r\n'.repeat(3),
    'x',
  ],
  ['a link', '\x1b]8;;http://server/\x07the page\x1b]8;;\x07 for more\r\nplain \x1b[4:3mwavy\x1b[m', 'x'],
  ['a cursor behind the last column', 'x'.repeat(20), 'y'],
  [
    'an editor in front of the shell',
    '$ vi\r\n\x1b[?1049h\x1b[?1;2004h\x1b[2;4r\x1b[7mstatus\x1b[3;2H',
    '\x1b[m\n\n\n\x1b[?1049l$ ',
  ],
  ['a sequence that is cut in two', 'a\x1b[3', '1mred\x1b]0;ti'],
])('shows %s as it was, also when it is read again and again', async (_, before, after) => {
  const screen = createKeptScreen(size, 100);
  for (const character of before) screen.add(character);
  expect(await contentAfter((await screen.read()).text)).toEqual(await contentAfter(before));
  screen.add(after);
  expect(await contentAfter((await screen.read()).text)).toEqual(await contentAfter(before, after));
});

test('a long history can come later: the rest shows the same screen', async () => {
  const screen = createKeptScreen(size, 5000);
  // The top row is the second one of its line.
  screen.add(`\x1b[32m${lines(3000)}${'a line that takes two rows\r\n'.repeat(3)}\x1b[2;3H\x1b[1mx`);
  const { text, above } = await screen.read();
  expect(above).toBeGreaterThan(text.length * 0.9);
  const [whole, rest] = [await contentAfter(text), await contentAfter(text.slice(above))];
  expect({ ...rest, lines: rest.lines.slice(-5) }).toEqual({ ...whole, lines: whole.lines.slice(-5) });
});

test('a flood keeps its newest lines and the modes of its program, in bounded memory', async () => {
  const screen = createKeptScreen(size, 100);
  screen.add('\x1b[?2004h');
  for (let round = 0; round < 200; round++) screen.add(lines(10_000));
  screen.add('the end');
  const { text } = await screen.read();
  expect(text.length).toBeLessThan(5000);
  const { lines: shown, modes } = await contentAfter(text);
  expect(shown).toHaveLength(210);
  expect(shown.at(-1)).toContain('the end');
  expect(shown[0]).toContain('line 9');
  expect(modes.bracketedPasteMode).toBe(true);
});

test('a program that has the screen to itself keeps what it drew long ago', async () => {
  const screen = createKeptScreen(size, 100);
  screen.add('\x1b[?1049h\x1b[Htitle');
  for (let round = 0; round < 100; round++) screen.add(`\x1b[3H${round}\r\n`.repeat(2000));
  screen.add('\x1b[2Hsecond');
  const { lines: shown, type } = await contentAfter((await screen.read()).text);
  expect([type, shown.at(-5)]).toEqual(['alternate', expect.stringContaining('title')]);
});

test('output that can not be drawn costs its own screen only, and no other one time', async () => {
  const [bad, good] = [createKeptScreen({ cols: 500, rows: 200 }, 100), createKeptScreen(size, 100)];
  // Few bytes that write a whole screen each.
  bad.add(`\x1b[?1049h${'x\x1b[99999b'.repeat(20_000)}`);
  good.add('fine');
  const lost = bad.read();
  const first = await Promise.race([lost, good.read()]);
  expect(first.text).toContain('fine');
  expect((await lost).text).toBe('\x1b[?1049h');
});
