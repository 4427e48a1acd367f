import unicode from '@xterm/addon-unicode11';
import links from '@xterm/addon-web-links';
import headless from '@xterm/headless';
import type { ILinkProvider, Terminal } from '@xterm/xterm';
import { beforeEach, expect, test } from 'vitest';
import {
  endBuffers,
  keepLinksSimply,
  keepProgramsOnScreen,
  leaveOutHidden,
  limitRepetitions,
  moveLinesAbove,
  setCharacterWidths,
  takeTurns,
  writeAtOnce,
} from './xterm-internals.ts';

let terminal: Terminal;
beforeEach(() => {
  // The same parser and buffer, without a page.
  terminal = new headless.Terminal({ cols: 20, rows: 10, allowProposedApi: true }) as unknown as Terminal;
});
const write = (text: string) => new Promise<void>((drawn) => terminal.write(text, drawn));
const rows = () =>
  Array.from({ length: terminal.rows }, (_, row) =>
    terminal.buffer.active.getLine(row)?.translateToString(true),
  );

test('no count in a sequence keeps the terminal busy', async () => {
  limitRepetitions(terminal);
  const finals = Array.from({ length: 63 }, (_, index) => String.fromCharCode(0x40 + index));
  for (const prefix of ['', '?', '>']) {
    for (const intermediate of ['', ' ', "'", '$', '"']) {
      for (const final of finals) {
        const before = process.threadCpuUsage();
        await write(`\x1b[H-\x1b[${prefix}2000000;2000000${intermediate}${final}`);
        expect
          .soft(process.threadCpuUsage(before).user / 1000, JSON.stringify(prefix + intermediate + final))
          .toBeLessThan(300);
      }
    }
  }
});

test('counts up to the screen keep their meaning', async () => {
  limitRepetitions(terminal);
  await write('one\r\ntwo\r\nthree\x1b[H\x1b[2M\x1b[1L\x1b[5b\x1b[2Ix\x1b[30b');
  expect(rows().slice(0, 4)).toEqual([`${' '.repeat(16)}xxxx`, 'x'.repeat(20), 'xxxxxxx', '']);
});

test('a full-screen program has only the screen, also after the terminal has shrunk', async () => {
  keepProgramsOnScreen(terminal);
  for (const height of [6, 8, 4]) {
    terminal.resize(20, height);
    await write(`\x1b[?1049h${'line\r\n'.repeat(20)}end`);
    expect([terminal.buffer.active.length, rows().at(-1)]).toEqual([height, 'end']);
    await write('\x1b[?1049l');
  }
});

test('a flood of costly sequences leaves the page its turns and arrives whole', async () => {
  limitRepetitions(terminal);
  const begin = takeTurns(terminal);
  let turns = 0;
  const counting = setInterval(() => turns++);
  begin();
  writeAtOnce(terminal);
  await write(`${'\x1b[99L\x1b[99M\x1bM'.repeat(10_000)}\x1b[Hend`);
  clearInterval(counting);
  expect(turns).toBeGreaterThan(5);
  expect(rows()[0]).toBe('end');

  const before = process.threadCpuUsage();
  await write(`\x1b]4${';1;?'.repeat(200_000)}\x07\x1b[2J\x1b[Hafter`);
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(10_000);
  expect(rows()[0]).toBe('after');
});

test('nobody copies what a program has hidden, also after a reset', async () => {
  leaveOutHidden(terminal);
  for (const reset of ['', '\x1bc']) {
    await write(`${reset}\x1b[Hapt update\x1b[8m;你们\x1b[28m now`);
    expect(rows()[0]).toBe('apt update      now');
  }
});

test('characters take the columns that servers count', async () => {
  setCharacterWidths(terminal, new unicode.Unicode11Addon());
  for (const [text, columns] of [
    ['a\u0301é', 2],
    ['漢😀', 4],
    ['\u{1f972}\u{1fae0}\u{1faa8}\u{1f6d7}\u{1f7f0}', 10],
    ['🇩🇪', 2],
    ['\u{1f321}', 1],
  ] as const) {
    await write(`\x1b[H${text}`);
    expect(terminal.buffer.active.cursorX, text).toBe(columns);
  }
});

test('neither links nor accents without end take long', async () => {
  limitRepetitions(terminal);
  keepLinksSimply(terminal);
  setCharacterWidths(terminal, new unicode.Unicode11Addon());
  const link = '\x1b]8;;http://server/\x07';
  const accents = '\u0301'.repeat(100_000);
  const before = process.threadCpuUsage();
  await write(`${link.repeat(20_000)}${'x'.repeat(200_000)}${'\x1b[L\x1b[M'.repeat(5000)}\x1b]8;;\x07`);
  await write(`e${accents}\x1b[99999b\x1b[2J\x1b[H`);
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(3000);

  await write(`\x1bce\u0301\u0323 👨\u200d👩 e${accents.slice(0, 9)}`);
  expect(rows()[0]).toBe(`e\u0301\u0323 👨\u200d👩 e${accents.slice(0, 9)}`);
  expect(terminal.buffer.active.cursorX).toBe(9);
});

test('links are looked for in wrapped rows without end', async () => {
  endBuffers(terminal);
  const empty = Array.from({ length: terminal.rows }, (_, row) => `\x1b[${row + 1}H\x1b[99X`).join('');
  await write(`\x1b[?1049h${'x'.repeat(1000)}${empty}`);
  expect(terminal.buffer.active.getLine(0)?.isWrapped).toBe(true);
  let provider: ILinkProvider | undefined;
  const registerLinkProvider = (each: ILinkProvider) => {
    provider = each;
    return { dispose: () => {} };
  };
  new links.WebLinksAddon().activate({ buffer: terminal.buffer, registerLinkProvider } as Terminal);
  const found = await new Promise((report) => provider?.provideLinks(3, report));
  expect(found).toEqual([]);
});

test('older lines come above the others, as many as have room, and what points to a line stays there', async () => {
  const older = new headless.Terminal({ cols: 7, rows: 5, allowProposedApi: true });
  const lines = (first: number, last: number) =>
    Array.from({ length: last - first + 1 }, (_, index) => `line ${first + index}\r\n`).join('');
  await new Promise<void>((drawn) => older.write(lines(101, 160), drawn));
  terminal.options.scrollback = 50;
  await write(`${lines(161, 190)}\x1b7`);
  const marker = terminal.registerMarker(-3);
  terminal.scrollToLine(12);
  const { active } = terminal.buffer;
  const text = (row = 0) => active.getLine(row)?.translateToString(true);
  const read = () => [text(marker?.line), text(active.viewportY), active.length - active.baseY];
  const before = read();

  moveLinesAbove(older as never, terminal);
  expect(read()).toEqual(before);
  expect([text(), text(29), text(active.baseY + active.cursorY - 1)]).toEqual([
    'line 132',
    'line 161',
    'line 190',
  ]);
  await write('\x1b[H\x1b8after\r\n');
  expect([text(0), text(active.baseY + active.cursorY - 1)]).toEqual(['line 133', 'after']);
});
