import { createSharedSignal } from '#core/shared-signal.ts';

/** Another host is the last one to which the user has opened a terminal, or some are forgotten. */
export const recentConnectionsChanged = createSharedSignal('sessions/recent');
