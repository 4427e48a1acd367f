import headless from '@xterm/headless';
import type { Terminal } from '@xterm/xterm';
import { expect, test } from 'vitest';
import { textBeforeCursor, wordAt } from './terminal-cells.ts';

async function terminalWith(text: string): Promise<Terminal> {
  const terminal = new headless.Terminal({ cols: 20, rows: 5, scrollback: 100, allowProposedApi: true });
  await new Promise<void>((drawn) => terminal.write(text, drawn));
  return terminal as unknown as Terminal;
}

test('a word and the text before the cursor go on over wrapped rows', async () => {
  const terminal = await terminalWith(`(${'a'.repeat(30)}) b`);
  expect(wordAt(terminal, 25)).toEqual([1, 31]);
  expect(textBeforeCursor(terminal)).toBe(`(${'a'.repeat(30)}) b`);
});

test('a word that fills the whole scrollback ends with it', async () => {
  // Lines have left at the top, so the buffer begins again behind its end.
  const terminal = await terminalWith('a'.repeat(5010));
  expect(wordAt(terminal, 1000)).toEqual([0, 2090]);
  expect(textBeforeCursor(terminal)).toBe('a'.repeat(2090));
});
