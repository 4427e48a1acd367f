import { aiMentionMarkupToPlainText } from '#ai/mentions/mention-links.ts';
import type { MessageRecord } from '#contract/ssh/agent-conversation.ts';
import type { AIChatMessage } from './chat-message.ts';

/** What there is to see of a conversation. */
export const messagesFromConversation = (records: readonly MessageRecord[]): AIChatMessage[] =>
  records.flatMap((record) => messageOf(record) ?? []);

function messageOf(record: MessageRecord): AIChatMessage | null {
  const { id, role, createdAt } = record;
  if (role === 'tool') {
    const { toolExecution: execution } = record;
    return execution ? { id, role, content: '', createdAt, execution } : null;
  }
  const content = record.content?.trim() ?? '';
  if (role === 'user') return content ? userMessage(id, content, record.clientMessageId, createdAt) : null;
  if (role === 'error') return content ? { id, role, content, createdAt } : null;
  if (role !== 'assistant') return null;
  const reasoningText = record.reasoningContent?.trim() || record.reasoning?.trim();
  if (!content && !reasoningText) return null;
  const isFinal = content !== '' && !record.assistantToolCalls?.length && !record.unfinished;
  return {
    ...{ id, role, content, createdAt },
    ...(reasoningText && { reasoningText }),
    ...(isFinal && { finalAnswer: true }),
  };
}

export function userMessage(
  id: string,
  sourceContent: string,
  clientMessageId: string | undefined,
  createdAt: number,
): AIChatMessage {
  const content = aiMentionMarkupToPlainText(sourceContent);
  return {
    ...{ id, role: 'user', content, sourceContent, createdAt },
    ...(clientMessageId && { clientMessageId }),
  };
}
