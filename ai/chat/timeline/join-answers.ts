import type { AIChatMessage } from './chat-message.ts';

/** Messages with nothing between them are one answer that was cut off and went on: so they are read, and copied. */
export function joinAnswers(messages: readonly AIChatMessage[]): readonly AIChatMessage[] {
  const joined: AIChatMessage[] = [];
  for (const message of messages) {
    const last = joined.at(-1);
    if (last?.role === 'assistant' && message.role === 'assistant')
      joined[joined.length - 1] = join(last, message);
    else joined.push(message);
  }
  return joined;
}

/** By the second one. What is drawn of a message is remembered with it, so the same two give the same one. */
const known = new WeakMap<AIChatMessage, { first: AIChatMessage; whole: AIChatMessage }>();

function join(first: AIChatMessage, second: AIChatMessage): AIChatMessage {
  const before = known.get(second);
  if (before?.first === first) return before.whole;
  const reasoningText = [first.reasoningText, second.reasoningText].filter(Boolean).join('\n\n');
  const whole: AIChatMessage = {
    ...second,
    id: first.id,
    createdAt: first.createdAt,
    content: first.content + second.content,
    ...(reasoningText && { reasoningText }),
  };
  known.set(second, { first, whole });
  return whole;
}
