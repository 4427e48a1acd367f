import { useCallback, useEffect, useState } from 'react';
import { subscribeConversationChanges } from '#ai/conversations/conversation-changes.ts';
import type { AIConversationScope } from '#ai/conversations/conversation-scope.ts';
import {
  type AIConversationSummary,
  getActiveAIConversationId,
  listAIConversations,
} from '#ai/conversations/conversation-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';

interface Conversations {
  list: AIConversationSummary[];
  activeId: string | null;
}

/** Null until they are loaded first. */
export function useConversations(scope: AIConversationScope): Conversations | null {
  const { scopeType, scopeTargetId } = scope;
  const [conversations, setConversations] = useState<Conversations | null>(null);
  const load = useCallback(async () => {
    const wanted = { scopeType, scopeTargetId };
    try {
      const [list, activeId] = await Promise.all([
        // The console has those of all terminals too: a host may be gone by now.
        listAIConversations(scopeType === 'global' ? undefined : wanted),
        getActiveAIConversationId(wanted),
      ]);
      setConversations({ list, activeId });
    } catch (error) {
      setConversations((last) => last ?? { list: [], activeId: null });
      void showOperationError(i18n.t('ai:history.loadFailed'), error);
    }
  }, [scopeType, scopeTargetId]);
  useFocusEffect(() => void load());
  useEffect(() => subscribeConversationChanges(() => void load()), [load]);
  return conversations;
}
