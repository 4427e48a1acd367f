import { useEffect, useState, useSyncExternalStore } from 'react';
import { type InstanceAssets, instanceAssetsState, unknownAssets } from '#session/bastion/instance-assets.ts';
import { activeBastion, type Bastion } from './bastion.ts';
import { useSignInAgain } from './use-sign-in-again.ts';

interface ActiveBastion {
  /** Null without one. */
  bastion: Bastion | null;
  /** As the instance has told last: nobody waits for one that is silent. */
  known: InstanceAssets;
  /** Null while it knows this app. */
  signIn: (() => void) | null;
}

/** For pickers. Each time that one opens, the instance is asked anew. */
export function useActiveBastion(isOpen = true): ActiveBastion {
  const [bastion, setBastion] = useState<Bastion | null>(null);
  useEffect(() => {
    if (!isOpen) return;
    let isCurrent = true;
    activeBastion().then(
      (found) => {
        if (!isCurrent) return;
        setBastion(found);
        if (found) ask(found);
      },
      () => isCurrent && setBastion(null),
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen]);
  useSyncExternalStore(instanceAssetsState.listen, instanceAssetsState.get);
  const signIn = useSignInAgain(bastion?.id, () => bastion && ask(bastion));
  return { bastion, known: bastion?.known() ?? unknownAssets, signIn };
}

/** How it goes stands in what is known of it. */
const ask = (bastion: Bastion) => void bastion.loadAssets().catch(() => {});
