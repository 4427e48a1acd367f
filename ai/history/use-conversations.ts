/*
 * Loads the conversations of a scope, the id in front and the agents at work, and keeps them as
 * one value. It loads on focus, when conversations change and when `askingAssistants` notifies,
 * since rows also show whether an agent waits for the user. The three are fetched together and set
 * at once, so a row never mixes an old list with new agents.
 */
import { useCallback, useEffect, useState } from 'react';
import { aiClient } from '#ai/agent/ai-client.ts';
import { subscribeConversationChanges } from '#ai/conversations/conversation-changes.ts';
import type { AIConversationScope } from '#ai/conversations/conversation-scope.ts';
import {
  type AIConversationSummary,
  getActiveAIConversationId,
  listAIConversations,
} from '#ai/conversations/conversation-store.host.ts';
import type { LiveAgentSession } from '#contract/ssh/agent.ts';
import { askingAssistants } from '#core/asking-assistants.ts';
import { i18n } from '#core/localization/i18n.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';

interface Conversations {
  list: AIConversationSummary[];
  activeId: string | null;
  /** At work on one of them. */
  agents: LiveAgentSession[];
}

/** Null until they are loaded first. */
export function useConversations(scope: AIConversationScope): Conversations | null {
  // Taken apart so that `load` depends on the values: a new but equal scope object then doesn't
  // load or subscribe again.
  const { scopeType, scopeTargetId } = scope;
  const [conversations, setConversations] = useState<Conversations | null>(null);
  const load = useCallback(async () => {
    const wanted = { scopeType, scopeTargetId };
    try {
      const [list, activeId, agents] = await Promise.all([
        // The console has those of all terminals too: a host may be gone by now.
        listAIConversations(scopeType === 'global' ? undefined : wanted),
        getActiveAIConversationId(wanted),
        aiClient.list(),
      ]);
      setConversations({ list, activeId, agents: agents.filter(({ busy }) => busy) });
    } catch (error) {
      // A failed first load ends the loading state with an empty list; a later one leaves what is
      // shown.
      setConversations((last) => last ?? { list: [], activeId: null, agents: [] });
      void showOperationError(i18n.t('ai:history.loadFailed'), error);
    }
  }, [scopeType, scopeTargetId]);
  useFocusEffect(() => void load());
  useEffect(() => subscribeConversationChanges(() => void load()), [load]);
  useEffect(() => askingAssistants.listen(() => void load()), [load]);
  return conversations;
}
