import type { ToolContext as PlaceAndReason } from '#contract/ssh/agent-tools.ts';
import type { Told } from '#modules/velmora-ssh/agent/approval/hearsay.ts';
import { risk } from '#modules/velmora-ssh/agent/approval/risk.ts';
import type { AgentHost } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { ChangedMeanwhile, type Step, type Tool, type ToolContext } from './tool.ts';
import type { ToolInput } from './tool-input.ts';

export interface HostContext extends ToolContext {
  host: AgentHost;
  /** Where it gives a reason, nothing may reach the server before the user allows it. */
  told: Told;
}

/** A tool that works on a server. Which one is found here, for all of them. */
export interface HostTool extends Pick<Tool, 'name' | 'description'> {
  /** Beside the server and the reason. */
  parameters: { properties: object; required: string[] };
  prepare(input: ToolInput, context: HostContext): Promise<Step> | Step;
}

export const explanation = {
  type: 'string',
  description: 'One short sentence for the user: what this is for. In his language.',
};

export const onHost = (tool: HostTool, isGlobal: boolean): Tool => ({
  ...tool,
  parameters: {
    type: 'object',
    properties: {
      ...(isGlobal
        ? { hostId: { type: 'string', description: 'From search_hosts or from a mention.' } }
        : { sessionId: { type: 'string', description: 'Of this terminal.' } }),
      explanation,
      ...tool.parameters.properties,
    },
    required: [...(isGlobal ? ['hostId'] : []), ...tool.parameters.required],
  },
  async prepare(input, context) {
    const host = context.hosts.find(ofHost(input));
    const weigh = (...names: string[]) => {
      const texts = names.flatMap((name) => input.optionalText(name) ?? []);
      return context.hearsay.weigh(host, texts.join('\n'), context);
    };
    // To prepare a step with a file is to look at it.
    const place = weigh('path', 'startLine');
    if (place.reason) return { host, told: place, ...askAnew(input.text('path')) };
    const told = weigh('command', 'input', 'content', 'newText');
    return { host, told, ...(await tool.prepare(input, { ...context, host, told })) };
  },
});

/** Only once the user lets the path reach the server is there more to show. */
const askAnew = (path: string): Step => ({
  arguments: { path },
  risk: risk('grave'),
  run() {
    throw new ChangedMeanwhile();
  },
});

export const ofHost = (input: ToolInput) => ({
  hostId: input.optionalText('hostId'),
  sessionId: input.optionalText('sessionId'),
});

/** The host as it is known here: what a model calls it must not decide what the user approves. */
export function placeAndReason(input: ToolInput, host?: AgentHost): PlaceAndReason {
  const reason = input.optionalText('explanation')?.trim();
  return {
    ...(host && { hostId: host.id, hostName: host.name }),
    ...(reason && { explanation: reason.slice(0, 500) }),
  };
}
