import { isOfficialBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import type { AgentCommand, AgentSettings, AgentStartRequest } from '#contract/ssh/agent.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';

/** These cost tokens, so the official service wants to know who sends them. */
const commandsWithToken: AgentCommand['type'][] = ['prompt', 'retry_from_message', 'compact'];

/** The agents that use the official service. */
const official = new Set<string>();

/** Resolves to its id. */
export async function startEngineAgent(request: AgentStartRequest): Promise<string> {
  const id = await getVelmoraNativeModule().startAI(request);
  if (usesOfficialService(request.settings)) official.add(id);
  return id;
}

export async function sendToEngineAgent(id: string, command: AgentCommand): Promise<void> {
  const needsToken = official.has(id) && commandsWithToken.includes(command.type);
  const access = needsToken ? { officialAccessToken: await getOfficialAccessToken() } : {};
  await getVelmoraNativeModule().sendAI(id, { ...command, ...access });
}

export async function closeEngineAgent(id: string): Promise<void> {
  official.delete(id);
  await getVelmoraNativeModule().closeAI(id);
}

/** For the chat, or for the reviews of its steps. */
function usesOfficialService({ builtin, approvalReviewProfileId }: AgentSettings): boolean {
  const ids = [builtin.activeProfileId, approvalReviewProfileId];
  return builtin.profiles.some((profile) => ids.includes(profile.id) && isOfficialBuiltinProfile(profile));
}
