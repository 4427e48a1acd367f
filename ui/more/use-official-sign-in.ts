import { useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react';
import { isSigningIn } from '#core/account/account-changes.ts';
import {
  cancelOfficialLogin,
  joinOfficialLogin,
  loginOfficialAccount,
} from '#core/account/official-user.host.ts';

/** The sign-in runs in the host: a screen finds it again after a reload, and tells why it has failed while it is there. */
export function useOfficialSignIn(onFailure: (error: unknown) => void) {
  const isWaiting = useSyncExternalStore(isSigningIn.listen, isSigningIn.get);
  const isShown = useRef(true);
  const follow = useEffectEvent((ended: Promise<void>) => {
    ended.catch((error) => isShown.current && onFailure(error));
  });
  useEffect(() => {
    isShown.current = true;
    follow(joinOfficialLogin());
    return () => {
      isShown.current = false;
    };
  }, []);
  return {
    /** For the user, in the browser. */
    isWaiting,
    /** Opens the page anew while one is waited for. */
    signIn: () => void loginOfficialAccount().catch((error) => isShown.current && onFailure(error)),
    cancel: () => void cancelOfficialLogin().catch(onFailure),
  };
}
