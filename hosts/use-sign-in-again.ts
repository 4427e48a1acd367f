import { useSyncExternalStore } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { instanceAssetsState } from '#session/bastion/instance-assets.ts';
import { signInAgain } from '#session/bastion/zorvane-form.host.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';

/** The way back into an instance that no longer knows this app. Null: it does, as far as is known. */
export function useSignInAgain(profileId: string | undefined, andThen: () => void): (() => void) | null {
  const known = useSyncExternalStore(instanceAssetsState.listen, instanceAssetsState.get);
  if (!profileId || !known[profileId]?.wantsSignIn) return null;
  return () =>
    void signInAgain(profileId).then(
      (isIn) => isIn && andThen(),
      (error) => showOperationError(i18n.t('hosts:status.signInFailed'), error),
    );
}
