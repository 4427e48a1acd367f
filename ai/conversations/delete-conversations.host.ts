import { aiClient } from '#ai/agent/ai-client.ts';
import { stopAgent } from '#ai/agent/stop-agents.ts';
import { reportError } from '#core/errors/report-error.ts';
import { listAIConversations, removeAIConversations } from './conversation-store.host.ts';

export async function deleteAIConversation(id: string): Promise<void> {
  await endAgents((conversationId) => conversationId === id);
  await removeAIConversations(id);
}

export async function clearAllAIConversations(): Promise<void> {
  await endAgents((conversationId) => conversationId !== undefined);
  await removeAIConversations();
}

/** Of the conversations that agents work on now. */
export async function titlesAtWork(): Promise<string[]> {
  const [agents, conversations] = await Promise.all([aiClient.list(), listAIConversations()]);
  const atWork = new Set(agents.filter(({ busy }) => busy).map(({ conversationId }) => conversationId));
  return conversations.filter(({ id }) => atWork.has(id)).map(({ title }) => title);
}

/** An agent that still works on a conversation would bring it back, and its command would go on where nobody finds it. */
async function endAgents(isConcerned: (conversationId: string | undefined) => boolean): Promise<void> {
  const sessions = await aiClient.list();
  const concerned = sessions.filter(({ conversationId }) => isConcerned(conversationId));
  await Promise.all(
    concerned.map(async ({ aiSessionId, busy }) => {
      if (busy) await stopAgent(aiSessionId).catch(reportError);
      await aiClient.close(aiSessionId);
    }),
  );
}
