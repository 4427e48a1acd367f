import { useEffect, useState } from 'react';
import { deriveAuthorizedPublicKey } from '#core/credentials/ssh-key-tools.ts';
import { translateError } from '#core/errors/translate-error.ts';

interface DerivedKey {
  privateKey: string;
  passphrase: string;
  publicKey: string | null;
  /** Why there is no public key. */
  failure: string | null;
}

/** A locked key costs the engine a while for each passphrase, so it waits for a pause in the typing. */
const typingPause = 250;

/** The line for a server that belongs to the key in the form. Null while it is being looked for. */
export function usePublicKey(
  privateKey: string,
  passphrase: string,
): Pick<DerivedKey, 'publicKey' | 'failure'> | null {
  const [derived, setDerived] = useState<DerivedKey | null>(null);
  useEffect(() => {
    if (!privateKey.trim()) return;
    let isCurrent = true;
    const finish = (answer: Pick<DerivedKey, 'publicKey' | 'failure'>) => {
      if (isCurrent) setDerived({ privateKey, passphrase, ...answer });
    };
    const timer = setTimeout(() => {
      deriveAuthorizedPublicKey(privateKey, passphrase).then(
        (publicKey) => finish({ publicKey, failure: null }),
        (error) =>
          finish({ publicKey: null, failure: translateError(error, 'errors:ssh.publicKeyReadFailed') }),
      );
    }, typingPause);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [privateKey, passphrase]);
  return derived?.privateKey === privateKey && derived.passphrase === passphrase ? derived : null;
}
