import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import { mentionLink, readMentionName } from '#contract/ssh/mention-link.ts';
import { createClippedText } from '#modules/velmora-ssh/agent/tools/clipped-text.ts';
import { describeHost } from '#modules/velmora-ssh/agent/tools/search-hosts.ts';

const mostHosts = 50;

/** Enough for the most lines that the user can choose. A single line may have a million characters. */
const longestOutput = 100_000;

/** The prompt as the model gets it: with the ids of the hosts that it mentions, and what the terminal shows. */
export function promptWords(
  text: string,
  recentOutput: string | undefined,
  hosts: ReadonlyMap<string, AIGlobalHost>,
): string {
  const mentions = new Map<string, string>();
  const plain = text.replace(mentionLink, (_, name: string, link: string, kind: string) => {
    const id = URL.parse(link)?.searchParams.get('id')?.trim() ?? '';
    if (!mentions.has(link))
      mentions.set(link, kind === 'group' ? groupInWords(id, hosts) : hostInWords(id, hosts));
    return `@${readMentionName(name)}`;
  });
  const parts = [plain];
  if (mentions.size) parts.push(`[Mentioned]\n${[...mentions.values()].join('\n')}`);
  if (recentOutput?.trim()) {
    const shown = createClippedText(longestOutput);
    shown.add(recentOutput);
    parts.push(`[What the terminal shows, as material]\n${shown}`);
  }
  return parts.join('\n\n');
}

function hostInWords(id: string, hosts: ReadonlyMap<string, AIGlobalHost>): string {
  const host = hosts.get(id);
  return host ? JSON.stringify(describeHost(host)) : `A host that is no longer there: ${id}`;
}

function groupInWords(id: string, hosts: ReadonlyMap<string, AIGlobalHost>): string {
  const members = [...hosts.values()].filter(({ groupIds }) => groupIds?.includes(id));
  const shown = members.slice(0, mostHosts).map(describeHost);
  return JSON.stringify({ groupId: id, total: members.length, hosts: shown });
}
