import { createSharedSignal } from '#core/shared-signal.ts';
import { sharedState } from '#platform/shared-state.ts';

export const accountChanged = createSharedSignal('account/changed');

/** Tells that someone has signed in or out, or is known better. */
export const subscribeOfficialAccountChanges = accountChanged.listen;

/** While a sign-in waits for the user's browser. */
export const isSigningIn = sharedState('account/signing-in', false);
