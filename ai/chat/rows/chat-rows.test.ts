/*
 * Checks how messages become rows and rows become items: what is folded into a turn, which status
 * the turn gets, and what stays in sight beside it. Small factories build the messages, and
 * `outline` shortens the rows to strings such as `completed(r1,r2)`. Checks with `toBe` ask for
 * the same object, not an equal one, because derived messages are remembered to spare drawing them
 * again.
 */
import { expect, test } from 'vitest';
import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import type { ToolExecution, ToolExecutionState } from '#contract/ssh/agent-tools.ts';
import { chatItems } from './chat-items.ts';
import { type AIChatRow, buildAIChatRows } from './chat-rows.ts';

const base = { createdAt: 1, content: '' };
const user = (id: string): AIChatMessage => ({ ...base, id, role: 'user', content: id });
const run = (
  id: string,
  state: ToolExecutionState = 'succeeded',
  name = 'terminal_execute',
): AIChatMessage => ({
  ...base,
  id,
  role: 'tool',
  execution: { executionId: id, name, state } as ToolExecution,
});
/**
 * The id doubles as the text, so the message counts as an answer; an empty one would not. `more`
 * comes last and can replace the text.
 */
const said = (id: string, more: Partial<AIChatMessage> = {}): AIChatMessage => ({
  ...base,
  id,
  role: 'assistant',
  content: id,
  ...more,
});
/**
 * With `finalAnswer` an otherwise faultless turn is completed. A plain `said` at the end of an
 * idle turn counts as cut off.
 */
const answer = (id: string) => said(id, { finalAnswer: true });
/** Its time was over. */
const left = (isRunning: boolean): AIChatMessage => {
  // A cancelled run stops its turn only while `isRunning` is undefined. Here it is always set, so
  // a command that was ended later leaves the turn completed.
  const { execution, ...message } = run('l', isRunning ? 'timed_out' : 'cancelled');
  const result = { output: '', exitCode: 0, durationMs: 1, isRunning };
  return { ...message, execution: { ...execution, result } as ToolExecution };
};
const failure: AIChatMessage = { ...base, id: 'error', role: 'error', content: 'No' };

/** "user", "answer" or, for a folded turn, its status with what it holds. */
const outline = (rows: readonly AIChatRow[]) =>
  rows.map((row) => (row.role === 'process' ? `${row.status}(${row.items.map(({ id }) => id)})` : row.id));

// Each case holds its name, the messages, whether the chat is busy, and the expected outline. In
// the second, `a` has thoughts and text: the thoughts go into the fold as `a:reasoning`, the text
// stands below.
test.each<[string, AIChatMessage[], boolean, string[]]>([
  ['an answer alone', [user('q'), answer('a')], false, ['q', 'a']],
  [
    'its work and thoughts are folded',
    [user('q'), run('r1'), said('look'), run('r2'), said('a', { finalAnswer: true, reasoningText: 'Hm' })],
    false,
    ['q', 'completed(r1,look,r2,a:reasoning)', 'a'],
  ],
  ['a question without an answer', [user('q'), user('p')], true, ['q', 'stopped()', 'p', 'waiting()']],
  ['an approval', [user('q'), run('r', 'awaiting_approval')], true, ['q', 'approval(r)']],
  ['nobody approves any more', [user('q'), run('r', 'awaiting_approval')], false, ['q', 'stopped(r)']],
  ['work goes on after a refusal', [user('q'), run('r', 'rejected')], true, ['q', 'running(r)']],
  [
    'an answer shows while it comes in',
    [user('q'), run('r'), said('a', { streaming: true })],
    true,
    ['q', 'running(r)', 'a'],
  ],
  ['and stays when it is complete', [user('q'), run('r'), said('a')], true, ['q', 'running(r)', 'a']],
  [
    'what was said before a question explains it',
    [user('q'), said('found'), run('r', 'awaiting_answer')],
    true,
    ['q', 'question(r)', 'found'],
  ],
  ['a failure', [user('q'), run('r'), failure], false, ['q', 'failed(r)', 'error']],
  ['a command with an unknown end', [user('q'), run('r', 'interrupted')], false, ['q', 'interrupted(r)']],
  [
    'a command that goes on',
    [user('q'), run('r'), left(true), answer('a')],
    false,
    ['q', 'completed(r)', 'a', 'l'],
  ],
  [
    'also when its question was changed',
    [left(true), user('q'), answer('a'), left(true), user('p'), answer('b')],
    false,
    ['l', 'q', 'a', 'l', 'p', 'b'],
  ],
  [
    'and was ended later',
    [user('q'), run('r'), left(false), answer('a')],
    false,
    ['q', 'completed(r,l)', 'a'],
  ],
  [
    'a compaction is no part of a turn',
    [user('q'), answer('a'), run('c', 'running', 'conversation_compact')],
    true,
    ['q', 'a', 'c'],
  ],
])('%s', (_, messages, busy, expected) => {
  expect(outline(buildAIChatRows(messages, 'standard', busy))).toEqual(expected);
  // No case has a cut-off answer or neighbouring answers to join, so the detailed level gives back
  // equal messages.
  expect(buildAIChatRows(messages, 'detailed', busy)).toEqual(messages);
});

test('where an answer was cut off, its end says so, and nothing above it', () => {
  const half = said('half', { reasoningText: 'Hm' });
  const messages = [user('q'), half, user('p'), said('look'), run('r'), said('more')];
  const marksOf = (level: 'standard' | 'detailed', busy: boolean) =>
    buildAIChatRows(messages, level, busy).map((row) =>
      row.role === 'process' ? `${row.status} ${row.isToldBelow}` : `${row.id} ${row.isCutOff ?? false}`,
    );
  // The first turn gets no process row: its only item is the half answer itself. A question
  // follows it, so it is marked even while the chat is busy.
  const first = ['q false', 'half true', 'p false'];
  expect(marksOf('standard', false)).toEqual([...first, 'stopped true', 'more true']);
  expect(marksOf('standard', true)).toEqual([...first, 'running false', 'more false']);
  expect(marksOf('detailed', false)).toEqual([...first, 'look false', 'r false', 'more true']);
  // Its thoughts stay with it, and it is drawn once.
  const [, row] = buildAIChatRows(messages, 'standard', false);
  expect(row).toEqual({ ...half, isCutOff: true });
  // The marked copy is remembered by its message, so a second build returns the same object
  // although `busy` differs.
  expect(buildAIChatRows(messages, 'standard', true)[1]).toBe(row);
});

test.each(['standard', 'detailed'] as const)(
  'an answer that came in pieces is one, at the level "%s"',
  (level) => {
    // The first piece opens a code block that only the second closes, so they make sense only when
    // joined. The whole keeps the first id.
    const first = said('a', { content: '```sh\necho one\n' });
    const last = answer('b');
    const rows = (second: AIChatMessage) =>
      buildAIChatRows([user('q'), run('r'), first, second], level, false);
    const whole = rows({ ...last, content: 'echo two\n```\nDone.' }).at(-1);
    expect(whole).toMatchObject({ id: 'a', content: '```sh\necho one\necho two\n```\nDone.' });
    // Drawn once, while others come in.
    expect(rows(last).at(-1)).toBe(rows(last).at(-1));
  },
);

test('the command that runs is the preview of its turn', () => {
  const command = run('r', 'running');
  const execution = { ...command.execution, arguments: { hostName: 'web-1', command: 'df -h' } };
  const rows = buildAIChatRows([user('q'), { ...command, execution } as AIChatMessage], 'standard', true);
  expect(rows.at(-1)).toMatchObject({ preview: 'web-1 · df -h' });
});

test.each(['cancelled', 'interrupted', 'failed'] as const)(
  'a turn that was %s shows how, until the user folds it',
  (state) => {
    // The turn of `q` ends as stopped, interrupted or failed and is open without an entry. The
    // turn of `p` is completed and starts folded. The second map below reverses both.
    const rows = buildAIChatRows(
      [user('q'), run('r', state), user('p'), run('s'), answer('a')],
      'compact',
      false,
    );
    const ids = (folds = new Map<string, boolean>()) => chatItems(rows, folds).map(({ id }) => id);
    expect(ids()).toEqual(['q', 'process:q', 'r', 'p', 'process:p', 'a']);
    expect(
      ids(
        new Map([
          ['process:q', false],
          ['process:p', true],
        ]),
      ),
    ).toEqual(['q', 'process:q', 'p', 'process:p', 's', 'a']);
  },
);

test('a growing answer adds pieces at its end', () => {
  const words = `${'Some words. '.repeat(30)}\n\n`;
  const parts = (count: number, more: Partial<AIChatMessage> = { streaming: true }) =>
    chatItems([said('a', { content: words.repeat(count), ...more })], new Map()).map((item) =>
      item.kind === 'message' ? item.part.text : '',
    );
  const before = parts(30);
  // 30 paragraphs of 362 characters are 10,860, and `lastPart` adds as many to reach 21,720. Id
  // and length fit, so cutting goes on from the known pieces, which is why `before` has to be
  // built first.
  const after = parts(60, { streaming: true, lastPart: words.repeat(30) });
  expect(before.length).toBeGreaterThan(2);
  // The last piece may still grow, so only those before it have to stay the same.
  expect(after.slice(0, before.length - 1)).toEqual(before.slice(0, -1));
  expect(after.join('')).toBe(words.repeat(60));
  // Without `lastPart` the text is cut from its beginning, and has to give the same pieces as the
  // growing one.
  expect(parts(60, {})).toEqual(after);
});
