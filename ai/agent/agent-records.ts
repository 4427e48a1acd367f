/*
 * Decides whether an unknown value has the shape of a stored conversation, by composing small
 * predicates. The plain checks come first; `oneOf`, `optional` and `fields` combine them into
 * checks for messages, tool executions and usage, and the exported guard runs the whole. All of it
 * is built once as the module loads, so a check has to stand above those that use it. Values are
 * only read, never repaired.
 */
import { isPlainRecord } from '#contract/plain-record.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';

// Conversations are stored for years and written by other versions too. One that breaks these rules can't be shown.

type Check = (value: unknown) => boolean;

const text: Check = (value) => typeof value === 'string';
/**
 * Does no conversion: "5", null, NaN and Infinity all fail.
 */
const number: Check = Number.isFinite;
const flag: Check = (value) => typeof value === 'boolean';
const record: Check = isPlainRecord;
const oneOf =
  (...values: string[]): Check =>
  (value) =>
    values.includes(value as string);
/**
 * A missing field reads as undefined and passes. A null doesn't, unless the inner check takes it.
 */
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);
/**
 * Fields that aren't named here are ignored, so a record with additional ones still passes.
 */
const fields = (checks: Record<string, Check>): Check => {
  const entries = Object.entries(checks);
  return (value) => isPlainRecord(value) && entries.every(([name, check]) => check(value[name]));
};

const toolExecution = fields({
  executionId: text,
  name: text,
  state: oneOf(
    ...['reviewing', 'awaiting_approval', 'awaiting_answer', 'running', 'succeeded', 'failed'],
    ...['rejected', 'cancelled', 'timed_out', 'needs_revision', 'interrupted'],
  ),
  arguments: optional(record),
  fileDiff: optional(fields({ originalContent: text, modifiedContent: optional(text), fileExisted: flag })),
  approvalReview: optional(fields({ status: text })),
  result: optional(fields({ output: text, exitCode: number, durationMs: number })),
});

const message = fields({
  id: text,
  role: oneOf('user', 'assistant', 'tool', 'error', 'tool_call', 'tool_result'),
  createdAt: number,
  content: optional(text),
  modelContent: optional(text),
  reasoningContent: optional(text),
  reasoning: optional(text),
  toolExecution: optional(toolExecution),
});

const contextUsage = fields({
  systemPromptTokens: number,
  toolDefinitionTokens: number,
  messageTokens: number,
  totalTokens: number,
  estimated: optional(flag),
});

const cacheUsage = fields({
  inputTokens: number,
  readTokens: number,
  creationTokens: optional(number),
  requestCount: number,
});

const conversation = fields({
  id: text,
  scopeType: oneOf('global', 'terminal'),
  // An empty list passes, but a single bad message fails the whole conversation.
  messages: (value) => Array.isArray(value) && value.every(message),
  createdAt: number,
  updatedAt: number,
  usage: optional(
    fields({
      promptTokens: number,
      completionTokens: number,
      totalTokens: number,
      context: optional(contextUsage),
      cache: optional(cacheUsage),
    }),
  ),
  compaction: optional(
    fields({
      summary: text,
      compactedThroughMessageId: text,
      model: optional(text),
      promptVersion: number,
      createdAt: number,
    }),
  ),
});

/**
 * The type is vouched for only as far as the checks above go: a field added to `AIConversation`
 * stays unchecked until it is named there too.
 */
export const isAIConversation = (value: unknown): value is AIConversation => conversation(value);
