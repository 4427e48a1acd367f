import type { AIConversation } from '#contract/ssh/agent-conversation.ts';

/** Where a chat belongs. Each scope has conversations of its own. */
export interface AIConversationScope {
  scopeType: AIConversation['scopeType'];
  /** The host's id, or "default" in the global scope. */
  scopeTargetId: string;
}

export const globalAIConversationScope: AIConversationScope = {
  scopeType: 'global',
  scopeTargetId: 'default',
};

/** Records of earlier versions may have no target. */
export function conversationScope(
  of: Pick<AIConversation, 'scopeType' | 'scopeTargetId'>,
): AIConversationScope {
  const { scopeType } = of;
  const scopeTargetId = of.scopeTargetId?.trim() || (scopeType === 'global' ? 'default' : '');
  return { scopeType, scopeTargetId };
}
