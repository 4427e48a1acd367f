/*
 * Checks decorated terminal output in two ways. Recorded output is decorated whole and in random
 * pieces, a headless terminal draws the result, and its cells are compared with those of the
 * undecorated output. Short made-up outputs are compared character by character with the sequences
 * expected. The pieces of one output share a state, since a sequence or a colour may reach from
 * one into the next; another output starts with a new state.
 */
import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { createRandom } from '#lab/fuzz/random.ts';
import {
  createTerminalKeywordHighlightOutputState,
  decorateTerminalOutput,
} from './decorate-terminal-output.ts';
import { compileTerminalKeywordHighlightRules } from './keyword-highlight-matches.ts';
import recorded from './recorded-output.json' with { type: 'json' };

const output = recorded.join('');

const compile = (...rules: [pattern: string, color?: string][]) =>
  compileTerminalKeywordHighlightRules({
    enabled: true,
    rules: rules.map(([pattern, color = '#f00']) => ({ enabled: true, pattern, color, note: '' })),
  });

/**
 * All three colours begin with e0102, by which `painted` tells them from the output's own. The
 * last digit keeps neighbouring matches of different rules apart.
 */
const usualRules = compile(
  ['\\b(error|fail(ed|ure)?)s?\\b', '#e01020'],
  ['\\bwarn(ing)?\\b', '#e01021'],
  ['\\b(?:\\d{1,3}\\.){3}\\d{1,3}\\b', '#e01022'],
);

test('real output, cut anywhere, keeps its text and its other colours', async () => {
  const { number } = createRandom(3);
  // `cuts` must rise. [3, 7] in ten characters gives the pieces 0–3, 3–7 and 7–10; equal cuts give
  // an empty piece.
  const decorate = (text: string, cuts: number[]) => {
    const state = createTerminalKeywordHighlightOutputState();
    return [...cuts, text.length]
      .map((cut, index) => decorateTerminalOutput(text.slice(cuts[index - 1] ?? 0, cut), usualRules, state))
      .join('');
  };
  // Stops in front of the first sequence that leaves the alternate screen, so the terminal still
  // shows the full-screen program, where nothing may be painted.
  const inEditor = output.slice(0, output.indexOf('\x1b[?1049l'));
  for (const text of [output, inEditor]) {
    const plain = await draw(text);
    const whole = await draw(decorate(text, []));
    // Only a rule's colour is taken over from the decorated drawing. A difference in text, style
    // or another colour fails.
    expect(whole.cells).toEqual(
      plain.cells.map((cell, index) => ({ ...cell, ...painted(whole.cells[index]) })),
    );
    expect(whole.words).toEqual(text === inEditor ? [] : expectedWords);
    for (let round = 0; round < 25; round++) {
      const count = number(number(number(300) + 1) + 1);
      // Without the comparison 1000 would sort before 200, as strings do, and the text between
      // them would be written twice.
      const cuts = Array.from({ length: count }, () => number(text.length)).sort((a, b) => a - b);
      const cut = await draw(decorate(text, cuts));
      expect(cut.cells).toEqual(
        plain.cells.map((cell, index) => ({ ...cell, ...painted(cut.cells[index]) })),
      );
      // The end of a piece also ends the search for matches, so a word cut in two may stay
      // unpainted: at most one for each cut.
      expect(whole.words.length - cut.words.length).toBeLessThanOrEqual(count);
    }
  }
});

const expectedWords =
  'error failed error failed ERROR 10.20.30.40 failed error 10.0.4.17 WARNING 192.168.10.4 ERROR 10.20.30.40 failed error errors error 10.0.4.17 WARNING 192.168.10.4 ERROR 10.20.30.40 failed error error 127.0.0.1'.split(
    ' ',
  );

interface Cell {
  text: string;
  color: string;
  rest: string;
}

const painted = (cell: Cell | undefined) => (cell?.color.startsWith('e0102') ? { color: cell.color } : {});

/** What a terminal shows of it, and the words that a rule has painted. */
async function draw(text: string): Promise<{ cells: Cell[]; words: string[] }> {
  const terminal = new Terminal({ cols: 100, rows: 60, allowProposedApi: true });
  // `write` only queues the text. Cells read before its callback would show an unfinished drawing.
  await new Promise<void>((drawn) => terminal.write(text, drawn));
  const cells: Cell[] = [];
  const words: string[] = [];
  for (let y = 0; y < terminal.rows; y++) {
    let last: Cell | undefined;
    for (let x = 0; x < terminal.cols; x++) {
      const found = terminal.buffer.active.getLine(y)?.getCell(x);
      if (!found) continue;
      const cell = {
        text: found.getChars(),
        color: `${found.getFgColor().toString(16)} ${found.getFgColorMode()}`,
        rest: [found.getBgColor(), found.getBgColorMode(), found.isBold(), found.isInverse()].join(),
      };
      cells.push(cell);
      if (painted(cell).color) {
        // Neighbouring cells of one colour make one word. `last` is empty at the start of a row,
        // so a word never runs on into the next.
        if (last?.color === cell.color) words.push(`${words.pop()}${cell.text}`);
        else words.push(cell.text);
      }
      last = cell;
    }
  }
  terminal.dispose();
  return { cells, words };
}

test('a match is painted around what else the line holds', () => {
  const e = '\x1b';
  const red = `${e}[38;2;255;0;0m`;
  const plain = `${e}[39m`;
  const error = compile(['error']);
  // The long picture has 10007 characters and no end after its second chunk. That is more than the
  // 4096 that are held back, so it is passed on in parts and still not painted. 8188 spaces and
  // “error” make 8193 characters, one more than a line may have to be searched, so only the line
  // after it is painted.
  const cases: [what: string, chunks: string[], decorated: string, rules?: ReturnType<typeof compile>][] = [
    ['alone', ['an error here'], `an ${red}error${plain} here`],
    ['over a change of style', [`er${e}[1mror`], `${red}er${e}[1m${red}ror${plain}`],
    ['not over a jump', [`er${e}[Cror`], `er${e}[Cror`],
    ['back to a colour', [`${e}[32merror`], `${e}[32m${red}error${e}[32m`],
    [
      'back to a palette colour',
      [`${e}[48;5;31;38;5;208merror`],
      `${e}[48;5;31;38;5;208m${red}error${e}[38;5;208m`,
    ],
    [
      'back to a colour with colons',
      [`${e}[0;38:2::1:2:3merror`],
      `${e}[0;38:2::1:2:3m${red}error${e}[38:2::1:2:3m`,
    ],
    ['behind a character set', [`${e}(Berror`], `${e}(B${red}error${plain}`, compile(['b?error'])],
    [
      'not in a full-screen program',
      [`${e}[?1;1049h${e}[32merror${e}[?1049lerror`],
      `${e}[?1;1049h${e}[32merror${e}[?1049l${red}error${plain}`,
    ],
    ['again after a reset', [`${e}[?1049h`, `${e}cerror`], `${e}[?1049h${e}c${red}error${plain}`],
    ['not in a title', [`${e}]0;error`, ' error\x07error'], `${e}]0;error error\x07${red}error${plain}`],
    [
      'not in a long picture',
      [`${e}Perror`, 'error'.repeat(2000), `error${e}`, '\\error'],
      `${e}Perror${'error'.repeat(2001)}${e}\\${red}error${plain}`,
    ],
    ['after an unfinished title', [`${e}]0;title${e}[0merror`], `${e}]0;title${e}[0m${red}error${plain}`],
    [
      'by the first rule',
      ['error'],
      `${red}err${plain}${e}[38;2;0;0;255mor${plain}`,
      compile(['err'], ['error', '#00f']),
    ],
    [
      'around an earlier one',
      ['error'],
      `${e}[38;2;0;0;255me${plain}${red}rr${plain}${e}[38;2;0;0;255mor${plain}`,
      compile(['rr'], ['error', '#00f']),
    ],
    ['up to a length', [`${' '.repeat(8188)}error\nerror`], `${' '.repeat(8188)}error\n${red}error${plain}`],
    ['never with highlighting off', [`error ${e}`, '[31merror'], `error ${e}[31merror`, []],
  ];
  for (const [what, chunks, decorated, rules = error] of cases) {
    const state = createTerminalKeywordHighlightOutputState();
    const written = chunks.map((chunk) => decorateTerminalOutput(chunk, rules, state)).join('');
    // Soft, so that one failing row does not hide the others.
    expect.soft(written, what).toBe(decorated);
  }
});
