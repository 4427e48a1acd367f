import type { HostServiceEvents } from '#contract/host-services.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';

type EventNames = {
  [Service in keyof HostServiceEvents]: Record<keyof HostServiceEvents[Service], boolean>;
};

/**
 * What a page hears. All else is for the app's logic in the host, but for a link: that goes to whichever page comes next.
 */
const isForPages: EventNames = {
  VelmoraSSH: {
    onData: true,
    onClose: false,
    onScreen: true,
    onScreenLine: true,
    onLatency: false,
    onChallenge: false,
    onCommandLeft: false,
    onTmuxLeft: false,
    onSFTPTransferProgress: false,
    onPortForwardEvent: false,
    onAIEvent: true,
  },
  downloads: { onProgress: true },
  browser: { onDeepLink: false },
};

export const linkEvents = Object.entries(isForPages).flatMap(([service, events]) =>
  Object.entries(events).flatMap(([name, isHeard]) => (isHeard ? [{ service, name }] : [])),
) as { service: keyof HostServiceEvents; name: never }[];

/**
 * What an event reports on, when it tells the whole state of it: then the newest one is enough for a page that was
 * away. Without this a night's progress reports would fill the memory.
 */
export function reportSubject(service: string, name: string, event: unknown): string | undefined {
  const fields = event as Record<string, string>;
  const subjects: Record<string, string | undefined> = {
    'VelmoraSSH.onScreen': fields.screenId,
    'VelmoraSSH.onAIEvent': toolRunId(event as { event?: AgentEvent }),
    'downloads.onProgress': fields.id,
  };
  const subject = subjects[`${service}.${name}`];
  return subject && `${name} ${subject}`;
}

function toolRunId({ event }: { event?: AgentEvent }): string | undefined {
  return event?.type === 'tool_execution' ? event.execution.executionId : undefined;
}
