import { getAIConversation, saveAIConversation } from '#ai/conversations/conversation-store.host.ts';
import type { AISettings } from '#ai/settings/ai-settings.ts';
import { withRealKeys } from '#ai/settings/key-marks.ts';
import type { AgentCommand } from '#contract/ssh/agent.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { order } from '#platform/order.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';
import { agentSettings } from './agent-settings.ts';
import { closeEngineAgent, sendToEngineAgent, startEngineAgent } from './engine-agents.ts';
import type { EarlierWords, NewAgent } from './new-agent.ts';

// What an agent needs of keys and tokens is added here: a page has none.

/** Resolves to its id. */
export async function startAgent(
  request: NewAgent,
  settings: AISettings,
  earlier: EarlierWords,
): Promise<string> {
  const engineSettings = await agentSettings(withRealKeys(settings));
  return startEngineAgent({
    ...request,
    settings: engineSettings,
    initialConversation: await findConversation(earlier),
  });
}

async function findConversation({ agentId, conversationId }: EarlierWords): Promise<AIConversation | null> {
  const { conversation } = agentId ? await getVelmoraNativeModule().takeOverAI(agentId) : {};
  if (conversation?.messages.length) return conversation;
  return conversationId ? getAIConversation(conversationId) : null;
}

/** Resolves when the agent has taken the command. */
export const sendToAgent = order(tellAgent);

/** The same for what only holds it back: that is wanted however late it arrives. */
export const holdAgentBack = tellAgent;

function tellAgent(id: string, command: AgentCommand): Promise<void> {
  return sendToEngineAgent(id, command, async () => {
    if (command.type === 'retry_from_message') await keepConversation(id);
  });
}

/** A question that is asked anew takes the place of all that came after it. What was said until now stays in the history. */
async function keepConversation(agentId: string): Promise<void> {
  const { conversation } = await getVelmoraNativeModule().takeOverAI(agentId);
  await saveAIConversation({ ...conversation, id: createVelmoraId() });
}

export const closeAgent = (id: string): Promise<void> => closeEngineAgent(id);
