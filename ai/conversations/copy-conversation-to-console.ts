/*
 * Makes a conversation of the global scope from another one, under a new id and with `now` as both
 * of its times. `copyMessage` strips each message of what tied it to the first agent, without
 * changing the original.
 */
import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import { globalAIConversationScope } from './conversation-scope.ts';

/** There another agent goes on, which knows nothing of the calls of this one. */
export function copyConversationToConsole(
  { schemaVersion, agentModel, title, messages }: AIConversation,
  id: string,
  now: number,
): AIConversation {
  return {
    ...globalAIConversationScope,
    id,
    createdAt: now,
    updatedAt: now,
    ...(schemaVersion !== undefined && { schemaVersion }),
    ...(agentModel && { agentModel }),
    ...(title && { title }),
    messages: messages.map(copyMessage),
  };
}

function copyMessage(message: MessageRecord): MessageRecord {
  const { modelContent: _modelContent, ...copy } = message;
  if (copy.role === 'assistant') {
    // An answer that made calls is marked unfinished, since the calls stay behind; an empty list
    // counts as none.
    const { assistantToolCalls: calls, modelAnswer: _answer, ...rest } = copy;
    return calls?.length ? { ...rest, unfinished: true } : rest;
  }
  if (copy.role !== 'tool' || !copy.toolExecution) return copy;
  const { providerCallId: _id, ...toolExecution } = copy.toolExecution;
  return { ...copy, toolExecution };
}
