import { isOfficialBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import type { AgentCommand, AgentSettings, AgentStartRequest } from '#contract/ssh/agent.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';

/** These cost tokens, so the official service wants to know who sends them. */
const commandsWithToken: AgentCommand['type'][] = ['prompt', 'retry_from_message', 'compact'];

interface OfficialAgent {
  findAccess: () => Promise<{ officialAccessToken?: string }>;
  /** Commands arrive in their order: a "cancel" never before the question that waits for a new token. */
  last: Promise<unknown>;
}

/** The agents that use the official service. */
const official = new Map<string, OfficialAgent>();

/** Resolves to its id. */
export async function startEngineAgent(request: AgentStartRequest): Promise<string> {
  const id = await getVelmoraNativeModule().startAI(request);
  const findAccess = officialAccess(request.settings);
  if (findAccess) official.set(id, { findAccess, last: Promise.resolve() });
  return id;
}

export async function sendToEngineAgent(id: string, command: AgentCommand): Promise<void> {
  const send = (access = {}) => getVelmoraNativeModule().sendAI(id, { ...command, ...access });
  const agent = official.get(id);
  if (!agent) return send();
  const needsToken = commandsWithToken.includes(command.type);
  const sending = agent.last.then(async () => send(needsToken ? await agent.findAccess() : {}));
  agent.last = sending.catch(() => {});
  return sending;
}

export async function closeEngineAgent(id: string): Promise<void> {
  official.delete(id);
  await getVelmoraNativeModule().closeAI(id);
}

/** Null: it isn't used. Where it only reviews steps, these come to the user while it can't be reached. */
function officialAccess({ builtin, approvalReviewProfileId }: AgentSettings) {
  const isOfficial = (id: string) =>
    builtin.profiles.some((profile) => profile.id === id && isOfficialBuiltinProfile(profile));
  const findAccess = async () => ({ officialAccessToken: await getOfficialAccessToken() });
  if (isOfficial(builtin.activeProfileId)) return findAccess;
  return isOfficial(approvalReviewProfileId) ? () => findAccess().catch(() => ({})) : null;
}
