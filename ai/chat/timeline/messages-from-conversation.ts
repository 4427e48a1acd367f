/*
 * Turns stored conversation records into the messages a chat draws and leaves out those with
 * nothing to see. The role of a record picks its path: questions and errors are trimmed, while
 * answers keep their outer blanks and may carry reasoning. A null from any path drops the record.
 */
import { aiMentionMarkupToPlainText } from '#ai/mentions/mention-links.ts';
import type { AssistantMessage, MessageRecord } from '#contract/ssh/agent-conversation.ts';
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
  if (role === 'assistant') return answerOf(record);
  const content = record.content?.trim() ?? '';
  if (role === 'user') return content ? userMessage(id, content, record.clientMessageId, createdAt) : null;
  return role === 'error' && content ? { id, role, content, createdAt } : null;
}

function answerOf(record: AssistantMessage): AIChatMessage | null {
  const { id, role, createdAt } = record;
  const content = wordsOf(record.content);
  // A blank first field counts as missing, so the second one is tried.
  const reasoningText = record.reasoningContent?.trim() || record.reasoning?.trim();
  if (!content && !reasoningText) return null;
  // An answer that calls tools or was left unfinished is an interim one. "Done." without calls is
  // final; "Let me look" with one call is not, nor is reasoning without words.
  const isFinal = content !== '' && !record.assistantToolCalls?.length && !record.unfinished;
  return {
    ...{ id, role, content, createdAt },
    ...(reasoningText && { reasoningText }),
    ...(isFinal && { finalAnswer: true }),
  };
}

/** Of an answer. It may go on with its next word, so the blanks at its ends count. */
export const wordsOf = (text = ''): string => (text.trim() ? text : '');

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
