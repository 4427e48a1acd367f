/*
 * Closes the agent sessions concerned and only then removes what is stored.
 */
import { aiClient } from '#ai/agent/ai-client.ts';
import { removeAIConversations } from './conversation-store.host.ts';

export async function deleteAIConversation(id: string): Promise<void> {
  await endAgents((conversationId) => conversationId === id);
  await removeAIConversations(id);
}

export async function clearAllAIConversations(): Promise<void> {
  // Sessions without a conversation are closed too.
  await endAgents(() => true);
  await removeAIConversations();
}

/** An agent that still works on a conversation would bring it back. */
async function endAgents(isConcerned: (conversationId: string | undefined) => boolean): Promise<void> {
  const sessions = await aiClient.list();
  const concerned = sessions.filter(({ conversationId }) => isConcerned(conversationId));
  // A close that fails rejects here, so the callers remove nothing, though other sessions may be
  // closed by then.
  await Promise.all(concerned.map(({ aiSessionId }) => aiClient.close(aiSessionId)));
}
