import headless from '@xterm/headless';
import { expect, test } from 'vitest';
import { resizeInPlace } from './resize-in-place.ts';

test('a terminal that changes its size still shows what one reads, and what comes', async () => {
  const terminal = new headless.Terminal({ cols: 40, rows: 20, scrollback: 1700, allowProposedApi: true });
  const write = (text: string) => new Promise<void>((resolve) => terminal.write(text, resolve));
  const { active } = terminal.buffer;
  const top = () => active.getLine(active.viewportY)?.translateToString(true);
  for (let line = 100; line < 600; line++) await write(`${line}${'.'.repeat(96)}\r\n`);
  terminal.scrollToLine(600);
  expect(top()).toMatch(/^300/);
  for (const [cols, rows] of [
    [90, 8],
    [20, 30],
    [41, 20],
  ] as const) {
    resizeInPlace(terminal as never, { cols, rows });
    expect(top()).toMatch(/^300/);
    await write('more\r\n');
    expect(top()).toMatch(/^300/);
  }
  terminal.scrollToBottom();
  resizeInPlace(terminal as never, { cols: 80, rows: 10 });
  await write('the end');
  expect(active.viewportY).toBe(active.baseY);
});
