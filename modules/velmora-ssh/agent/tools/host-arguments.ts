import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import type { ToolInput } from './tool-input.ts';

export const explanation = {
  type: 'string',
  description: 'One short sentence for the user: what this is for. In his language.',
};

export const hostParameters = (isGlobal: boolean) => ({
  ...(isGlobal
    ? { hostId: { type: 'string', description: 'From search_hosts or from a mention.' } }
    : { sessionId: { type: 'string', description: 'Of this terminal.' } }),
  explanation,
});

export const ofHost = (input: ToolInput) => ({
  hostId: input.optionalText('hostId'),
  sessionId: input.optionalText('sessionId'),
});

/** The host as it is known here: what a model calls it must not decide what the user approves. */
export const hostArguments = (input: ToolInput, { id, name }: AgentHost) => ({
  hostId: id,
  hostName: name,
  ...explanationOf(input),
});

export function explanationOf(input: ToolInput): { explanation?: string } {
  const text = input.optionalText('explanation')?.trim();
  return text ? { explanation: text.slice(0, 500) } : {};
}
