import { createSharedSignal } from '#core/shared-signal.ts';

export const conversationsChanged = createSharedSignal('conversations/changed');

/** Tells of what the user changes: which one is in front, a title, a deletion. */
export const subscribeConversationChanges = conversationsChanged.listen;
