import type { AISettings } from '#ai/settings/ai-settings.ts';
import { withRealKeys } from '#ai/settings/key-marks.ts';
import type { AgentCommand } from '#contract/ssh/agent.ts';
import { agentSettings } from './agent-settings.ts';
import { closeEngineAgent, sendToEngineAgent, startEngineAgent } from './engine-agents.ts';
import type { NewAgent } from './new-agent.ts';

// What an agent needs of keys and tokens is added here: a page has none.

/** With the conversation that it goes on with, as JSON. Resolves to its id. */
export async function startAgent(
  request: NewAgent,
  settings: AISettings,
  conversation: string | null,
): Promise<string> {
  return startEngineAgent(request, await agentSettings(withRealKeys(settings)), conversation);
}

/** Resolves when the agent has taken the command. */
export const sendToAgent = (id: string, command: AgentCommand): Promise<void> =>
  sendToEngineAgent(id, command);

export const closeAgent = (id: string): Promise<void> => closeEngineAgent(id);
