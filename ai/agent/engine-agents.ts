import { isOfficialBuiltinProfile } from '#ai/settings/builtin-profile.ts';
import type { AgentCommand, AgentSettings, AgentStartRequest } from '#contract/ssh/agent.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';

/** These cost tokens, so the official service wants to know who sends them. */
const commandsWithToken: AgentCommand['type'][] = ['prompt', 'retry_from_message', 'compact'];

interface EngineAgent {
  /** Null: it doesn't use the official service. */
  findAccess: (() => Promise<{ officialAccessToken?: string }>) | null;
  /** Commands arrive in their order: a "cancel" never before the question that waits for a new token. */
  ready: Promise<unknown>;
}

const agents = new Map<string, EngineAgent>();

/** Resolves to its id. */
export async function startEngineAgent(request: AgentStartRequest): Promise<string> {
  const id = await getVelmoraNativeModule().startAI(request);
  agents.set(id, { findAccess: officialAccess(request.settings), ready: Promise.resolve() });
  return id;
}

/** `prepare`: what has to be done before the agent gets the command. */
export async function sendToEngineAgent(
  id: string,
  command: AgentCommand,
  prepare = async () => {},
): Promise<void> {
  const agent = agents.get(id);
  const needsToken = commandsWithToken.includes(command.type);
  const ready = (agent?.ready ?? Promise.resolve()).then(async () => {
    await prepare();
    return needsToken ? agent?.findAccess?.() : {};
  });
  if (agent) agent.ready = ready.catch(() => {});
  // The next one needn't wait until this one is carried out.
  await getVelmoraNativeModule().sendAI(id, { ...command, ...(await ready) });
}

export async function closeEngineAgent(id: string): Promise<void> {
  agents.delete(id);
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
