import type { JSONText } from '#contract/json-text.ts';
import type { AgentStartRequest } from '#contract/ssh/agent.ts';
import { getVelmoraNativeModule } from '#session/native-client/native-module.ts';
import { digestOf } from './digest-of.ts';
import { loadSavedHosts } from './load-saved-hosts.ts';

/** Another one once an agent would get other hosts or logins. It tells nothing of them. */
export async function digestOfSavedHosts(includeRemark: boolean): Promise<string> {
  return digestOf(await loadSavedHosts(includeRemark));
}

/** Starts an agent that may also use all saved hosts. No page ever sees their logins. */
export async function startWithSavedHosts(
  text: JSONText<AgentStartRequest>,
  includeRemark: boolean,
): Promise<string> {
  const request: AgentStartRequest = JSON.parse(text);
  if (request.scopeKind !== 'global') throw new Error('Only an agent for all hosts gets them.');
  const globalHosts = [...(await loadSavedHosts(includeRemark)), ...request.globalHosts];
  return getVelmoraNativeModule().startAI(JSON.stringify({ ...request, globalHosts }));
}
