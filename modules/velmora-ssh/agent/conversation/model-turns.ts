import type { AIConversation, AssistantMessage, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import type { CallResult, Part, Turn } from '#modules/velmora-ssh/agent/model/protocol.ts';
import { clip } from '#modules/velmora-ssh/agent/tools/clipped-text.ts';
import { commandIdOf } from './conversation.ts';

/** In characters: the user may have pasted the very text that was too long. */
const longestRequest = 8000;

/** The conversation as a model gets it. Each record always gives the same words, so that services remember them. */
export function modelTurns({ messages, compaction }: AIConversation): Turn[] {
  const folded = compaction
    ? messages.findIndex(({ id }) => id === compaction.compactedThroughMessageId)
    : -1;
  const turns: Turn[] = [];
  if (compaction && folded >= 0) {
    const request = messages.slice(0, folded + 1).findLast(({ role }) => role === 'user');
    const last = request
      ? `\n\nThe last message of the user:\n${clip(wordsOf(request), longestRequest)}`
      : '';
    turns.push({ role: 'user', text: `What was said and done so far:\n${compaction.summary}${last}` });
  }
  for (let at = folded + 1; at < messages.length; at++) {
    const message = messages[at] as MessageRecord;
    if (message.role === 'user') turns.push({ role: 'user', text: wordsOf(message) });
    else if (message.role === 'tool') addLooseRun(turns, message.toolExecution);
    else if (message.role === 'assistant') {
      if (turns.at(-1)?.role !== 'user' && turns.at(-1)?.role !== 'results') turns.push(cutOff);
      at = addAnswer(turns, messages, message, at);
    }
  }
  if (turns.at(-1)?.role === 'assistant') turns.push(cutOff);
  return turns;
}

const cutOff: Turn = {
  role: 'user',
  text: '[Your answer was cut off. Go on with the very next character, also inside of a word or a code block: the user reads both parts as one text.]',
};

const wordsOf = (message: MessageRecord): string => message.modelContent ?? message.content ?? '';

/** Gives the place of the last record that belongs to the answer. */
function addAnswer(
  turns: Turn[],
  messages: MessageRecord[],
  message: AssistantMessage,
  start: number,
): number {
  const { assistantToolCalls: calls = [], modelAnswer } = message;
  const { source = '', parts = [] } = modelAnswer ?? {};
  const text = wordsOf(message);
  if (text || calls.length) turns.push({ role: 'assistant', text, calls, parts: parts as Part[], source });
  if (!calls.length) return start;
  let end = start;
  const runs = new Map<string, ToolExecution>();
  for (let next = messages[end + 1]; next?.role === 'tool' && next.toolExecution; next = messages[end + 1]) {
    const run = next.toolExecution;
    if (run.name !== 'conversation_compact') runs.set(run.providerCallId ?? '', run);
    end++;
  }
  // The app may have been closed before a call had its turn.
  const results = calls.map(({ id }): CallResult => ({ id, output: resultInWords(runs.get(id)) }));
  turns.push({ role: 'results', results });
  return end;
}

/** A conversation that was continued elsewhere has lost the calls to its runs. */
function addLooseRun(turns: Turn[], run: ToolExecution | undefined): void {
  if (!run || run.name === 'conversation_compact') return;
  const text = `[Done earlier: ${run.name} ${JSON.stringify(run.arguments ?? {})}]\n${resultInWords(run)}`;
  turns.push({ role: 'user', text });
}

export function resultInWords(run: ToolExecution | undefined): string {
  const output = run?.result?.output || '(no output)';
  const rationale = run?.approvalReview?.rationale;
  switch (run?.state) {
    case 'succeeded':
      return output;
    case 'failed':
      return run.result?.exitCode ? `Exit code ${run.result.exitCode}\n${output}` : output;
    case 'timed_out':
      return run.result?.isRunning !== undefined
        ? `It still runs. ${lookAfter(run)}\nIts output so far:\n${output}`
        : `The time limit ended it. What it said until then:\n${output}`;
    case 'interrupted':
      return /^terminal_/.test(run.name)
        ? `Nobody knows what has become of it: it may still run. ${lookAfter(run)}`
        : cancelled;
    case 'rejected':
      return run.approvalReview?.status === 'denied'
        ? `Refused by a review${rationale ? `: ${rationale}` : '.'}`
        : 'The user refused this. Do not try it in another way; ask him what he wants instead.';
    case 'needs_revision':
      return `Not done. Change it and try again: ${run.result?.output ?? rationale ?? ''}`;
    default:
      return cancelled;
  }
}

const cancelled = 'Cancelled before it was done. Look at how things stand before you try again.';

const lookAfter = (run: ToolExecution): string =>
  `Call terminal_wait with the commandId "${commandIdOf(run)}" to wait for its end.`;
