/*
 * Checks what is judged by text alone: which input only looks at a device, which last line is a
 * prompt, and what the screen shows after much drawing.
 */
import { expect, test } from 'vitest';
import { watchTurns } from '#lab/fuzz/longest-turn.ts';
import { isPrompt, lastLines, onlyLooks } from './device-shell.ts';

test('tells looks at a network device from what does more', () => {
  const looks = [
    'show version\n',
    'show interfaces ge-0/0/1.0 terse\r',
    'display ip routing-table 10.0.0.1\n',
    ' ',
  ];
  // Comparing the misjudged texts with an empty list lets a failure name them.
  expect(looks.filter((text) => !onlyLooks(text))).toEqual([]);
  const others = [
    'show running-config\n',
    'show version\nreload\n',
    'show version | redirect tftp://10.0.0.1/x\n',
    'show ip route c2VjcmV0.evil.example\n',
    'show ipsec-keys\n',
    'show memory 80000000\n',
    'y\n',
  ];
  expect(others.filter(onlyLooks)).toEqual([]);
});

test('knows when a device waits for a command', () => {
  expect(
    [
      'show version\r\n...\r\nswitch#',
      'More or less\n<core-1>',
      'admin@edge> ',
      '[~core-1]',
      'lab1% ',
    ].filter(isPrompt).length,
  ).toBe(5);
  // Some end in a prompt's sign all the same, as ">" after "More" or "%" after a number.
  const others = ['', '#\r\n--More--', '<--- More --->', '\n:', 'Save it? [y/n]:', 'Go on? [Y/n] '];
  expect([...others, 'Writing flash: 45%', 'Erasing ####', 'Copying [==   ]'].filter(isPrompt)).toEqual([]);
});

// The 10,000 resets of the screen make 200 pieces of 100 characters.
test('draws what a device says without holding up others', async () => {
  const longestTurn = watchTurns();
  expect(await lastLines(`${'\x1bc'.repeat(10_000)}Welcome\r\nswitch#`)).toBe('Welcome\nswitch#');
  expect(longestTurn()).toBeLessThan(500);
});
