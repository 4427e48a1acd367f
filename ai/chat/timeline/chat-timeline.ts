import type { AgentSessionState } from '#contract/ssh/agent.ts';
import type { AIConversation, ConversationUsage, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import { endOpenRun, type ToolExecution } from '#contract/ssh/agent-tools.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import type { AIChatMessage } from './chat-message.ts';
import { messagesFromConversation, userMessage, wordsOf } from './messages-from-conversation.ts';

/** A conversation as it is seen, and what its agent is doing. Events bring it from one state to the next. */
export interface ChatTimeline {
  conversationId: string | null;
  messages: readonly AIChatMessage[];
  /** How many of the conversation's records come before them. They are loaded when the user looks for them. */
  earlier: number;
  /** Questions that wait for their turn. */
  queue: readonly AIChatMessage[];
  busy: boolean;
  activity: ChatActivity | null;
  usage: AIChatUsage | null;
  /** The message that comes next continues this one. */
  streamingId: string | null;
}

/** Named like their texts. */
export type ChatActivity =
  | {
      name:
        | 'thinking'
        | 'replying'
        | 'reviewingTool'
        | 'awaitingApproval'
        | 'runningTool'
        | 'finishing'
        | 'cancelling';
    }
  | { name: 'retrying'; attempt: number; max: number };

interface AIChatUsage extends ConversationUsage {
  estimated?: boolean;
}

export const emptyTimeline: ChatTimeline = {
  conversationId: null,
  messages: [],
  earlier: 0,
  queue: [],
  busy: false,
  activity: null,
  usage: null,
  streamingId: null,
};

export const thinking: ChatActivity = { name: 'thinking' };

/** What a page finds that takes over an agent at work. */
export function timelineOfSession(state: AgentSessionState): ChatTimeline {
  const { conversation, queuedPrompts, streamingMessageId, busy } = state;
  const messages = messagesFromConversation(conversation.messages).map((message) =>
    message.id === streamingMessageId ? { ...message, streaming: true } : message,
  );
  const run = messages.at(-1)?.execution;
  return {
    conversationId: state.conversationId ?? null,
    messages,
    earlier: 0,
    queue: queuedPrompts.map(({ clientMessageId, text }) => queuedMessage(clientMessageId, text)),
    busy,
    activity: busy ? (run ? activityOf(run) : thinking) : null,
    usage: conversation.usage ?? null,
    streamingId: streamingMessageId ?? null,
  };
}

/** One that no agent works on: what was under way has ended somehow. */
export const timelineOfConversation = (conversation: AIConversation, earlier: number): ChatTimeline => ({
  ...emptyTimeline,
  conversationId: conversation.id,
  messages: endedMessages(conversation.messages),
  earlier,
  usage: conversation.usage ?? null,
});

/** What is seen of records that no agent works on. */
export const endedMessages = (records: readonly MessageRecord[]): AIChatMessage[] =>
  messagesFromConversation(records).map((message) =>
    message.execution ? { ...message, execution: endOpenRun(message.execution) } : message,
  );

export const queuedMessage = (id: string, text: string): AIChatMessage => ({
  ...userMessage(id, text, id, Date.now()),
  status: 'queued',
});

/** Pieces of an answer come many times a second, so they are collected first: see `withAnswerParts`. */
type TimelineEvent = Exclude<AgentEvent, { type: 'assistant_text' | 'assistant_reasoning' }>;

export function timelineAfter(before: ChatTimeline, event: TimelineEvent): ChatTimeline {
  switch (event.type) {
    case 'conversation_created':
      return { ...before, conversationId: event.conversationId };
    case 'conversation_rewound': {
      const { conversation } = event;
      return {
        ...before,
        conversationId: conversation.id,
        messages: messagesFromConversation(conversation.messages),
        earlier: 0,
        usage: conversation.usage ?? null,
        streamingId: null,
      };
    }
    case 'queued_message_updated':
      return {
        ...before,
        queue: before.queue.map((message) =>
          message.id === event.clientMessageId ? queuedMessage(message.id, event.text) : message,
        ),
      };
    case 'queued_message_deleted':
      return withoutQueued(before, event.clientMessageId);
    case 'user_message': {
      const timeline = withoutQueued(answerEnded(before), event.clientMessageId);
      const message = userMessage(event.messageId, event.text, event.clientMessageId, Date.now());
      return { ...timeline, messages: [...timeline.messages, message], busy: true, activity: thinking };
    }
    case 'tool_execution': {
      const timeline = withRun(answerEnded(before), event.execution);
      // Compacting is all that happens outside of a turn.
      const busy = event.execution.name === 'conversation_compact' ? isOpen(event.execution) : timeline.busy;
      return { ...timeline, busy, activity: busy ? activityOf(event.execution) : null };
    }
    case 'usage': {
      const { type, contextUsage: context, cacheUsage: cache, ...totals } = event;
      return { ...answerEnded(before), usage: { ...totals, context, ...(cache && { cache }) } };
    }
    case 'retrying': {
      const activity = { name: 'retrying', attempt: event.retryAttempt, max: event.maxRetries } as const;
      return { ...answerBrokenOff(before), activity };
    }
    case 'done':
      return { ...withFinalAnswer(answerEnded(before)), activity: { name: 'finishing' } };
    case 'error': {
      const timeline = answerBrokenOff(before);
      const error: AIChatMessage = {
        id: createVelmoraId(),
        role: 'error',
        content: event.message,
        createdAt: Date.now(),
      };
      return { ...timeline, messages: [...timeline.messages, error], activity: null };
    }
    case 'idle':
      return atRest(answerBrokenOff(before));
  }
}

/** A question that is still on its way to the agent is taken up as soon as it arrives. */
function atRest(before: ChatTimeline): ChatTimeline {
  const [next, ...others] = before.queue;
  if (!next) return { ...before, busy: false, activity: null };
  const { status: _, ...takenUp } = next;
  return { ...before, queue: [takenUp, ...others], busy: true, activity: thinking };
}

/** More of the answer, in a new message where none is being written. */
export function withAnswerParts(before: ChatTimeline, text: string, reasoning: string): ChatTimeline {
  const { messages } = before;
  const last = messages.at(-1);
  const written = last && last.id === before.streamingId ? last : null;
  const id = before.streamingId ?? `assistant-${createVelmoraId()}`;
  const reasoningText = (written?.reasoningText ?? '') + reasoning;
  const message: AIChatMessage = {
    id,
    role: 'assistant',
    content: (written?.content ?? '') + text,
    createdAt: written?.createdAt ?? Date.now(),
    ...(reasoningText && { reasoningText }),
    streaming: true,
    lastPart: text,
  };
  return {
    ...before,
    streamingId: id,
    messages: written ? messages.with(-1, message) : [...messages, message],
    activity: { name: text ? 'replying' : 'thinking' },
  };
}

/** Adds a run, or brings it up to date. */
function withRun(before: ChatTimeline, execution: ToolExecution): ChatTimeline {
  const { messages } = before;
  const { executionId: id } = execution;
  const at = messages.findLastIndex((message) => message.id === id);
  const message: AIChatMessage = {
    id,
    role: 'tool',
    content: '',
    createdAt: messages[at]?.createdAt ?? Date.now(),
    execution,
  };
  return { ...before, messages: at < 0 ? [...messages, message] : messages.with(at, message) };
}

export function withoutQueued(before: ChatTimeline, clientMessageId: string): ChatTimeline {
  return { ...before, queue: before.queue.filter(({ id }) => id !== clientMessageId) };
}

const isOpen = ({ state }: ToolExecution): boolean =>
  /^(reviewing|awaiting_approval|awaiting_answer|running)$/.test(state);

function activityOf({ state }: ToolExecution): ChatActivity {
  if (state === 'reviewing') return { name: 'reviewingTool' };
  if (state === 'awaiting_approval') return { name: 'awaitingApproval' };
  return state === 'running' ? { name: 'runningTool' } : thinking;
}

/** The agent keeps what has come of it only if it says something. */
const answerBrokenOff = (before: ChatTimeline): ChatTimeline =>
  endAnswer(before, ({ content }) => content.trim() !== '');

const answerEnded = (before: ChatTimeline): ChatTimeline =>
  endAnswer(before, ({ content, reasoningText = '' }) => (content + reasoningText).trim() !== '');

function endAnswer(before: ChatTimeline, isKept: (message: AIChatMessage) => boolean): ChatTimeline {
  if (!before.streamingId) return before;
  const last = before.messages.at(-1);
  const ended = { ...before, streamingId: null };
  if (last?.id !== before.streamingId) return ended;
  if (!isKept(last)) return { ...ended, messages: before.messages.slice(0, -1) };
  const { streaming, lastPart, reasoningText, ...message } = last;
  const reasoning = reasoningText?.trim();
  const whole = {
    ...message,
    content: wordsOf(message.content),
    ...(reasoning && { reasoningText: reasoning }),
  };
  return { ...ended, messages: before.messages.with(-1, whole) };
}

function withFinalAnswer(before: ChatTimeline): ChatTimeline {
  const last = before.messages.at(-1);
  if (last?.role !== 'assistant' || !last.content) return before;
  return { ...before, messages: before.messages.with(-1, { ...last, finalAnswer: true }) };
}
