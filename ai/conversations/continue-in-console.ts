import type { AIConversation, MessageRecord } from '#contract/ssh/agent-conversation.ts';
import { globalAIConversationScope } from './conversation-scope.ts';
import {
  getAIConversation,
  saveAIConversation,
  setActiveAIConversationId,
} from './conversation-store.host.ts';

/** Puts a copy of a terminal's conversation in front in the console. One in which nobody has gone on is used again. */
export async function continueInConsole(conversation: AIConversation): Promise<void> {
  for (let copies = 0; ; copies++) {
    const id = `${conversation.id}@${conversation.updatedAt}${copies > 0 ? `+${copies}` : ''}`;
    const copy = await getAIConversation(id);
    if (copy && copy.messages.at(-1)?.id !== conversation.messages.at(-1)?.id) continue;
    if (!copy) await saveAIConversation(copyForConsole(conversation, id, Date.now()));
    await setActiveAIConversationId(id, globalAIConversationScope);
    return;
  }
}

/** There another agent goes on, which knows nothing of the calls of this one. */
function copyForConsole(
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
    const { assistantToolCalls: calls, modelAnswer: _answer, ...rest } = copy;
    return calls?.length ? { ...rest, unfinished: true } : rest;
  }
  if (copy.role !== 'tool' || !copy.toolExecution) return copy;
  const { providerCallId: _id, ...toolExecution } = copy.toolExecution;
  return { ...copy, toolExecution };
}
