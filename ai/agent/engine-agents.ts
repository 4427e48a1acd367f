import type { AgentCommand, AgentSettings } from '#contract/ssh/agent.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { getVelmoraNativeModule } from '#session/native-client/native-module.ts';
import type { NewAgent } from './new-agent.ts';
import { usesOfficialService } from './uses-official-service.ts';

/** These cost tokens, so the official service wants to know who sends them. */
const commandsWithToken: AgentCommand['type'][] = ['prompt', 'retry_from_message', 'compact'];

/** The agents that use the official service. */
const official = new Set<string>();

/** With the conversation that it goes on with, as JSON. Resolves to its id. */
export async function startEngineAgent(
  request: NewAgent,
  settings: AgentSettings,
  conversation: string | null,
): Promise<string> {
  // A long conversation would take time to read and to write again.
  const start = JSON.stringify({ ...request, settings }).slice(0, -1);
  const id = await getVelmoraNativeModule().startAI(`${start},"initialConversation":${conversation}}`);
  if (usesOfficialService(settings)) official.add(id);
  return id;
}

export async function sendToEngineAgent(id: string, command: AgentCommand): Promise<void> {
  const needsToken = official.has(id) && commandsWithToken.includes(command.type);
  const access = needsToken ? { officialAccessToken: await getOfficialAccessToken() } : {};
  await getVelmoraNativeModule().sendAI(id, JSON.stringify({ ...command, ...access }));
}

export async function closeEngineAgent(id: string): Promise<void> {
  official.delete(id);
  await getVelmoraNativeModule().closeAI(id);
}
