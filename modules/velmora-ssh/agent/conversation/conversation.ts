import { randomUUID } from 'node:crypto';
import type {
  AIConversation,
  AssistantMessage,
  ContextUsage,
  ConversationUsage,
  MessageRecord,
  UserMessage,
} from '#contract/ssh/agent-conversation.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import type { ModelAnswer, ModelUsage } from '#modules/velmora-ssh/agent/model/protocol.ts';
import { countTokens } from './count-tokens.ts';

/** What was said and done, in the order of events. The app keeps the record and hands it back. */
export interface Conversation {
  readonly record: AIConversation;
  /** The record as it is now, whatever comes to it later. */
  now(): AIConversation;
  addUser(message: Pick<UserMessage, 'content' | 'modelContent' | 'clientMessageId' | 'hostId'>): UserMessage;
  /** A message that an answer streams into. */
  beginAnswer(): AssistantMessage;
  finishAnswer(message: AssistantMessage, answer: ModelAnswer): void;
  /** Keeps what has come of an answer that broke off, if it says anything. */
  breakOffAnswer(message: AssistantMessage): void;
  /**
   * Adds a run, or puts its new state in place of the old one. Gives all that have changed: where it has seen the end of a
   * command, so have those that left it running.
   */
  putRun(execution: ToolExecution): ToolExecution[];
  /** What the user has allowed, and still runs. */
  leftRuns(): ToolExecution[];
  findRun(executionId: string): ToolExecution | undefined;
  addError(content: string): void;
  /** Drops this message and all after it, but no command that still runs: only from here can it be ended. */
  cutBefore(message: MessageRecord): void;
  /** After an answer; the service doesn't always tell. */
  countUsage(usage: ModelUsage | undefined, fixed: FixedTokens): void;
  /** After messages were folded or cut. */
  countAnew(fixed: FixedTokens): void;
  /** What the next request will hold, as far as it is known. */
  contextTokens(): number;
}

/** Of every request. */
export interface FixedTokens {
  system: number;
  tools: number;
}

export function createConversation(record: AIConversation): Conversation {
  const { messages } = record;
  let context = record.usage?.context?.totalTokens ?? messages.reduce((sum, one) => sum + tokensOf(one), 0);

  const add = <Message extends MessageRecord>(message: Message): Message => {
    messages.push(message);
    record.updatedAt = Date.now();
    return message;
  };
  const remove = (message: MessageRecord) => {
    const at = messages.lastIndexOf(message);
    if (at >= 0) messages.splice(at, 1);
  };
  const runs = () =>
    messages.flatMap((message) => (message.role === 'tool' ? (message.toolExecution ?? []) : []));
  const isLeft = ({ name, result }: ToolExecution) =>
    name === 'terminal_execute' && result?.isRunning === true;
  const setContext = (total: number, fixed: FixedTokens, estimated: boolean): ContextUsage => {
    context = total;
    return {
      systemPromptTokens: fixed.system,
      toolDefinitionTokens: fixed.tools,
      messageTokens: Math.max(0, total - fixed.system - fixed.tools),
      totalTokens: total,
      ...(estimated && { estimated }),
    };
  };
  const usageSoFar = (): ConversationUsage => {
    record.usage ??= { promptTokens: 0, completionTokens: 0, totalTokens: 0 };
    return record.usage;
  };

  return {
    record,
    now: () => ({
      ...record,
      // All that lies deeper is replaced, never changed.
      messages: messages.map((message) => ({ ...message })),
      ...(record.usage && { usage: { ...record.usage } }),
    }),
    contextTokens: () => context,
    addUser(message) {
      const added: UserMessage = { id: randomUUID(), role: 'user', createdAt: Date.now(), ...message };
      context += tokensOf(added);
      return add(added);
    },
    beginAnswer: () => add({ id: randomUUID(), role: 'assistant', createdAt: Date.now(), unfinished: true }),
    finishAnswer(message, { text, reasoning, calls, parts, source }) {
      if (text) message.content = text;
      if (reasoning) message.reasoningContent = reasoning;
      if (calls.length) message.assistantToolCalls = calls;
      message.modelAnswer = { source, parts };
      delete message.unfinished;
      record.updatedAt = Date.now();
    },
    breakOffAnswer(message) {
      if (!message.content?.trim()) remove(message);
    },
    leftRuns: () => runs().filter(isLeft),
    findRun: (executionId) => runs().findLast((run) => run.executionId === executionId),
    putRun(execution) {
      const known = messages.findLast(({ id }) => id === execution.executionId);
      if (known?.role === 'tool') {
        known.toolExecution = execution;
        record.updatedAt = Date.now();
      } else {
        add({ id: execution.executionId, role: 'tool', createdAt: Date.now(), toolExecution: execution });
      }
      if (execution.result) context += countTokens(execution.result.output);
      if (execution.result?.isRunning !== false) return [execution];
      const changed = [execution];
      for (const message of messages) {
        if (message.role !== 'tool') continue;
        const run = message.toolExecution;
        if (!run?.result?.isRunning || commandIdOf(run) !== commandIdOf(execution)) continue;
        message.toolExecution = { ...run, result: { ...run.result, isRunning: false } };
        changed.push(message.toolExecution);
      }
      return changed;
    },
    addError(content) {
      add({ id: randomUUID(), role: 'error', createdAt: Date.now(), content });
    },
    cutBefore(message) {
      const dropped = messages.splice(messages.indexOf(message));
      record.updatedAt = Date.now();
      const folded = record.compaction?.compactedThroughMessageId;
      if (folded && !messages.some(({ id }) => id === folded)) delete record.compaction;
      messages.push(
        ...dropped.filter((one) => one.role === 'tool' && one.toolExecution && isLeft(one.toolExecution)),
      );
    },
    countUsage(usage, fixed) {
      const total = usageSoFar();
      if (!usage) {
        total.context = setContext(Math.max(context, fixed.system + fixed.tools), fixed, true);
        return;
      }
      total.promptTokens += usage.input;
      total.completionTokens += usage.output;
      total.totalTokens += usage.input + usage.output;
      total.context = setContext(usage.input + usage.output, fixed, false);
      const cache = total.cache ?? { inputTokens: 0, readTokens: 0, creationTokens: 0, requestCount: 0 };
      total.cache = {
        inputTokens: cache.inputTokens + usage.input,
        readTokens: cache.readTokens + usage.cacheRead,
        creationTokens: (cache.creationTokens ?? 0) + usage.cacheWritten,
        requestCount: cache.requestCount + 1,
      };
    },
    countAnew(fixed) {
      const { compaction } = record;
      const folded = messages.findIndex(({ id }) => id === compaction?.compactedThroughMessageId);
      const summary = compaction ? countTokens(compaction.summary) : 0;
      const rest = messages.slice(folded + 1).reduce((sum, message) => sum + tokensOf(message), summary);
      usageSoFar().context = setContext(rest + fixed.system + fixed.tools, fixed, true);
    },
  };
}

/** To wait for a command is a run of its own, and one may wait again. */
export const commandIdOf = (run: ToolExecution): string =>
  (run.name === 'terminal_wait' && run.arguments?.commandId) || run.executionId;

function tokensOf(message: MessageRecord): number {
  const run = message.role === 'tool' ? (message.toolExecution?.result?.output ?? '') : '';
  return countTokens(message.modelContent ?? message.content ?? run);
}
