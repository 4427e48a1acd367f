import { getAISettings } from '#ai/settings/stored-ai-settings.ts';
import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import { getHost } from '#core/hosts/host-store.host.ts';

/** What an assistant may do unasked: on this host, or for the whole library. Null: there is no such host any more. */
export async function commandPolicyNow(hostId: string | null): Promise<ApprovalPolicy | null> {
  const host = hostId ? await getHost(hostId) : null;
  if (hostId && !host) return null;
  const own = host?.aiCommandPolicy ?? 'default';
  return own === 'default' ? (await getAISettings()).confirmMode : own;
}
