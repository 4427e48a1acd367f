import { expect, test } from 'vitest';
import { containerShellCommand } from './container-shell.ts';

test("a container's id reaches the shell as one word, or not at all", () => {
  expect(containerShellCommand("it's; x")).toMatch(/^docker exec -it 'it'\\''s; x' sh -lc '/);
  for (const id of ['a\rreboot\r', 'a\nb', '\x1b[A', 'a\x7f']) expect(containerShellCommand(id)).toBe(null);
});
