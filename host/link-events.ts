import type { HostServiceEvents } from '#contract/host-services.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';

type EventNames = { [Service in keyof HostServiceEvents]: Record<keyof HostServiceEvents[Service], true> };

const names: EventNames = {
  VelmoraSSH: {
    onData: true,
    onClose: true,
    onScreen: true,
    onScreenLine: true,
    onLatency: true,
    onChallenge: true,
    onTmuxLeft: true,
    onSFTPTransferProgress: true,
    onPortForwardEvent: true,
    onAIEvent: true,
  },
  downloads: { onProgress: true },
  browser: { onDeepLink: true },
};

/** Sent in another way: output in frames of its own, a link to whichever page comes next. */
const exceptions = ['onData', 'onDeepLink'];

export const linkEvents = Object.entries(names).flatMap(([service, events]) =>
  Object.keys(events)
    .filter((name) => !exceptions.includes(name))
    .map((name) => ({ service, name })),
) as { service: keyof HostServiceEvents; name: never }[];

/**
 * What an event reports on, when it tells the whole state of it: then the newest one is enough for a page that was
 * away. Without this a night's progress reports would fill the memory.
 */
export function reportSubject(service: string, name: string, event: unknown): string | undefined {
  const fields = event as Record<string, string>;
  const subjects: Record<string, string | undefined> = {
    'VelmoraSSH.onLatency': fields.sessionId,
    'VelmoraSSH.onScreen': fields.screenId,
    'VelmoraSSH.onSFTPTransferProgress': fields.transferId,
    'VelmoraSSH.onPortForwardEvent': fields.forwardId,
    'VelmoraSSH.onAIEvent': toolRunId(event as { event?: AgentEvent }),
    'downloads.onProgress': fields.id,
  };
  const subject = subjects[`${service}.${name}`];
  return subject && `${name} ${subject}`;
}

function toolRunId({ event }: { event?: AgentEvent }): string | undefined {
  return event?.type === 'tool_execution' ? event.execution.executionId : undefined;
}
