import { markdownPlainText } from '#ai/markdown/markdown-plain-text.ts';
import { aiMentionMarkupToPlainText, showsMentionAddress } from '#ai/mentions/mention-links.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';

const titleLength = 80;
const derivedTitleLength = 48;
const previewLength = 120;

/** On one line, with mentions as the user wrote them, and cut with "…" where it is longer. */
export function compactText(text: string | undefined, limit: number): string {
  const line = aiMentionMarkupToPlainText(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  return line.length > limit ? `${line.slice(0, limit - 1).trimEnd()}…` : line;
}

/** Empty for one that nobody can read. */
export function readTitle(text: string | undefined): string {
  const title = compactText(text, titleLength);
  return showsMentionAddress(title) ? '' : title;
}

/** Its own title, else the beginning of the first question. */
export function deriveAIConversationTitle({ title, messages }: AIConversation): string {
  const asked = messages.find(({ role, content }) => role === 'user' && content?.trim());
  return readTitle(title) || compactText(asked?.content, derivedTitleLength);
}

/** The last thing that was said. */
export function deriveAIConversationPreview({ messages }: AIConversation): string {
  const said = messages.findLast(
    ({ role, content }) => /^(user|assistant|error)$/.test(role) && content?.trim(),
  );
  // Longer texts would be searched from end to end for a few words.
  const words = aiMentionMarkupToPlainText(said?.content?.slice(0, 2000) ?? '');
  return compactText(said?.role === 'assistant' ? markdownPlainText(words) : words, previewLength);
}
