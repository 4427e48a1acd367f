import type { PortForwardCalls, PortForwardEvents } from '#contract/ssh/port-forwards.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { createForward, type Forward } from './forward.ts';

export function createPortForwardCalls(
  sessions: Sessions,
  events: EventChannels<PortForwardEvents>,
): PortForwardCalls {
  /** Also those that are still being opened. */
  const forwards = new Set<Forward>();

  return {
    async startPortForward(sessionId, config) {
      const session = sessions.find(sessionId);
      const forward = createForward(sessionId, config, (runtime) =>
        events.emit('onPortForwardEvent', runtime),
      );
      forwards.add(forward);
      const forgetSession = session.onEnd((reason) =>
        reason === 'transport-error' ? forward.lose() : forward.stop(),
      );
      forward.ended.then(() => {
        forwards.delete(forward);
        forgetSession();
      });
      return forward.open(sessions.findConnection(sessionId));
    },
    async stopPortForward(forwardId) {
      await Promise.all([...forwards].filter(({ id }) => id === forwardId).map(({ stop }) => stop()));
    },
    async listPortForwards() {
      return [...forwards].flatMap(({ describe }) => describe() ?? []);
    },
  };
}
