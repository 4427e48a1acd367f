import { useEffect, useState } from 'react';
import type { GeneratedKeyType } from '#contract/ssh/keys.ts';
import type { Credential } from '#core/credentials/credential-records.ts';
import {
  type CredentialInput,
  type CredentialSecrets,
  getCredentialSecrets,
  saveCredential,
} from '#core/credentials/credential-store.host.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { isSame } from '#core/local-data/merge-edit.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { useForm } from '#ui/form/use-form.ts';

interface CredentialDraft extends CredentialSecrets {
  id: string;
  name: string;
  username: string;
  /** Of a key that is still to be made. */
  algorithm?: Algorithm;
}

export interface Algorithm {
  family: 'ed25519' | 'ecdsa' | 'rsa';
  ecdsa: GeneratedKeyType;
  rsa: GeneratedKeyType;
}

/** The texts of a credential and its way into the store. */
export function useCredentialForm(authType: 'password' | 'privateKey', credential?: Credential) {
  const form = useForm<CredentialDraft>(() => ({
    // Known before the first save, so that a second try never makes a second credential.
    id: credential?.id ?? createVelmoraId(),
    name: credential?.name ?? '',
    username: credential?.username ?? '',
  }));
  const { opened, draft, setMessage, change } = form;
  const { id, name, username, algorithm, ...edited } = draft;
  const [stored, setStored] = useState<CredentialSecrets | 'loading' | 'unreadable'>(
    credential ? 'loading' : {},
  );

  const storedId = credential?.id;
  useEffect(() => {
    if (!storedId) return;
    getCredentialSecrets(storedId).then(setStored, (error) => {
      setStored('unreadable');
      setMessage(translateError(error));
    });
  }, [storedId, setMessage]);

  const storedSecrets = typeof stored === 'object' ? stored : {};
  const secrets = { ...storedSecrets, ...edited };
  const { password = '', privateKey = '', passphrase = '' } = secrets;
  const secret = authType === 'password' ? password : privateKey.trim();
  const keepsSecret = typeof stored === 'string' && edited[authType] === undefined;

  return {
    ...form,
    name,
    username,
    algorithm,
    password,
    privateKey,
    passphrase,
    loadingSecrets: stored === 'loading',
    /** The key is the stored one. */
    keyIsStored: Boolean(credential) && edited.privateKey === undefined,
    /** Nothing is missing, and there is something to save. */
    canSave: name.trim() !== '' && (keepsSecret || secret !== '') && !isSame(opened, draft),
    change,

    /** `complete` gives what the form makes by itself. */
    save: (onSaved: (saved: Credential | null) => void, complete?: () => Promise<Partial<CredentialInput>>) =>
      form.save(async (asOpened) => {
        // Another key never keeps the passphrase of the one before.
        const shown = edited.privateKey === undefined ? secrets : { ...secrets, passphrase };
        const input = { id, name, username, authType, ...shown, ...(await complete?.()) };
        return saveCredential(input, asOpened(credential && { ...opened, authType, ...storedSecrets }));
      }, onSaved),
  };
}

export type CredentialForm = ReturnType<typeof useCredentialForm>;
