import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { joinAnswers } from '#ai/chat/timeline/join-answers.ts';
import type { AISettings } from '#ai/settings/ai-settings.ts';
import { isGoingOn, toolSummary } from '#ai/tools/tool-execution.ts';

/** What the agent did for one question, folded into a row. */
export interface AIChatProcessRow {
  id: string;
  role: 'process';
  items: AIChatMessage[];
  status: AIProcessStatus;
  toolCount: number;
  /** How the turn has ended stands where its answer was cut off. */
  isToldBelow: boolean;
  /** What is being done, or the beginning of what is being written, unless it shows as the answer. */
  preview: string;
}

type AIProcessStatus =
  'interrupted' | 'failed' | 'stopped' | 'completed' | 'question' | 'approval' | 'running' | 'waiting';

export type AIChatRow = AIChatMessage | AIChatProcessRow;

/** Each turn as its question, what was done, and the answer; in full where the user wants to see all. */
export function buildAIChatRows(
  messages: readonly AIChatMessage[],
  level: AISettings['displayLevel'],
  busy: boolean,
): AIChatRow[] {
  const joined = markCutOff(joinAnswers(messages), busy);
  if (level === 'detailed') return [...joined];
  const rows: AIChatRow[] = [];
  let turn = 'initial';
  let items: AIChatMessage[] = [];
  const endTurn = (isBusy: boolean) => {
    if (items.length || rows.at(-1)?.role === 'user' || isBusy) rows.push(...rowsOfTurn(turn, items, isBusy));
    items = [];
  };
  for (const message of joined) {
    if (message.role !== 'user' && !isCompaction(message)) {
      items.push(message);
      continue;
    }
    endTurn(false);
    rows.push(message);
    if (message.role === 'user') turn = message.clientMessageId ?? message.id;
  }
  endTurn(busy && !isCompaction(messages.at(-1)));
  return rows;
}

/** What is drawn of a message is remembered with it, so a marked one stays the same, too. */
const marked = new WeakMap<AIChatMessage, AIChatMessage>();

/** Marks each answer with which its turn has ended though it was not complete. */
function markCutOff(messages: readonly AIChatMessage[], busy: boolean): readonly AIChatMessage[] {
  return messages.map((message, index) => {
    const { role, content, finalAnswer } = message;
    if (role !== 'assistant' || !content || finalAnswer) return message;
    const next = messages[index + 1];
    if (next ? next.role !== 'user' && !isCompaction(next) : busy) return message;
    const half = marked.get(message) ?? { ...message, isCutOff: true };
    marked.set(message, half);
    return half;
  });
}

/** It happens between the turns. */
const isCompaction = (message: AIChatMessage | undefined): boolean =>
  message?.execution?.name === 'conversation_compact';

function rowsOfTurn(turn: string, items: readonly AIChatMessage[], busy: boolean): AIChatRow[] {
  const status = processStatus(items, busy);
  const last = items.at(-1);
  const half = status === 'stopped' && last?.isCutOff ? last : undefined;
  // What was said last stays in sight until more is said: it may be the answer, or explain a question to the user.
  const said =
    status === 'completed' || busy
      ? items.findLast(({ role, content }) => role === 'assistant' && content)
      : undefined;
  const answer = half ?? said;
  const errors = items.filter(({ role }) => role === 'error');
  // What still runs when all is said stays in sight.
  const left = busy ? [] : items.filter(({ execution }) => execution && isGoingOn(execution));
  const done = items
    .filter((item) => item !== half && item.role !== 'error' && !left.includes(item))
    .flatMap((item) => (item === said ? thoughtsOf(item) : item));
  const process: AIChatProcessRow = {
    id: `process:${turn}`,
    role: 'process',
    items: done,
    status,
    isToldBelow: half !== undefined,
    toolCount: done.filter(({ role }) => role === 'tool').length,
    preview: last === answer ? '' : previewOf(last),
  };
  return [
    ...(done.length || !(answer || left.length) ? [process] : []),
    ...errors,
    ...(answer ? [half ?? withoutReasoning(answer)] : []),
    ...left,
  ];
}

/** They belong to what was done, not to what is said. */
function thoughtsOf({ finalAnswer, ...answer }: AIChatMessage): AIChatMessage[] {
  return answer.reasoningText ? [{ ...answer, id: `${answer.id}:reasoning`, content: '' }] : [];
}

/** What is drawn of a message is remembered with it, so an answer stays the same one. */
const plainAnswers = new WeakMap<AIChatMessage, AIChatMessage>();

function withoutReasoning(answer: AIChatMessage): AIChatMessage {
  const { reasoningText, ...rest } = answer;
  const plain = plainAnswers.get(answer) ?? rest;
  plainAnswers.set(answer, plain);
  return plain;
}

const previewOf = ({ content = '', reasoningText = '', execution }: Partial<AIChatMessage> = {}): string =>
  (execution ? toolSummary(execution) : content || reasoningText)
    .slice(0, 400)
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 100);

/** The first that holds, from what is worst. */
function processStatus(items: readonly AIChatMessage[], busy: boolean): AIProcessStatus {
  const last = items.at(-1);
  const state = last?.execution?.state;
  const has = (wanted: string) => items.some(({ execution }) => execution?.state === wanted);
  if (has('interrupted')) return 'interrupted';
  if (items.some(({ role }) => role === 'error')) return 'failed';
  // What was left running may have been ended after the turn.
  if (items.some(({ execution: run }) => run?.state === 'cancelled' && run.result?.isRunning === undefined))
    return 'stopped';
  // Behind it may stand what still runs of a later question that was changed.
  if (items.some(({ finalAnswer }) => finalAnswer)) return 'completed';
  if (state === 'rejected' && !busy) return 'stopped';
  if (!busy) return state === 'failed' || state === 'timed_out' ? 'failed' : 'stopped';
  if (state === 'awaiting_answer') return 'question';
  if (state === 'awaiting_approval') return 'approval';
  return items.length ? 'running' : 'waiting';
}

/** Of the turn that goes on now. */
export const currentProcessStatus = (messages: readonly AIChatMessage[], busy: boolean): AIProcessStatus =>
  processStatus(messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1), busy);
