import { createSignal } from '#core/signal.ts';

export const accountChanged = createSignal();

/** Tells that someone has signed in or out, or is known better. */
export const subscribeOfficialAccountChanges = accountChanged.listen;
