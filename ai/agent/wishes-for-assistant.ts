import { getAISettings } from '#ai/settings/stored-ai-settings.ts';
import type { AssistantWishes } from '#contract/ssh/agent.ts';
import { getHost } from '#core/hosts/host-store.host.ts';

/** What the user wants of an assistant now: on this host, or for the whole library. Null: there is no such host any more. */
export async function wishesForAssistant(hostId: string | null): Promise<AssistantWishes | null> {
  const host = hostId ? await getHost(hostId) : null;
  if (hostId && !host) return null;
  const { aiCommandPolicy = 'default', environment = {} } = host ?? {};
  const policy = aiCommandPolicy === 'default' ? (await getAISettings()).confirmMode : aiCommandPolicy;
  return { policy, environment };
}
