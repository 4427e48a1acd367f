import { useEffect, useState } from 'react';
import type { Credential } from '#core/credentials/credential-records.ts';
import {
  type CredentialInput,
  type CredentialSecrets,
  getCredentialSecrets,
  saveCredential,
} from '#core/credentials/credential-store.host.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { useSaving } from '#ui/library/use-saving.ts';

/** The texts of a credential and its way into the store. */
export function useCredentialForm(authType: 'password' | 'privateKey', credential?: Credential) {
  // Known before the first save, so that a second try never makes a second credential.
  const [id] = useState(() => credential?.id ?? createVelmoraId());
  const [openedTexts] = useState({ name: credential?.name ?? '', username: credential?.username ?? '' });
  const [texts, setTexts] = useState(openedTexts);
  const [stored, setStored] = useState<CredentialSecrets | 'loading' | 'unreadable'>(
    credential ? 'loading' : {},
  );
  const [edited, setEdited] = useState<CredentialSecrets>({});
  const { saving, message, setMessage, save } = useSaving();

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
  const isChanged =
    texts.name !== openedTexts.name ||
    texts.username !== openedTexts.username ||
    Object.keys(edited).length > 0;

  return {
    ...texts,
    password,
    privateKey,
    passphrase,
    loadingSecrets: stored === 'loading',
    /** The key is the stored one. */
    keyIsStored: Boolean(credential) && edited.privateKey === undefined,
    /** Nothing is missing, and there is something to save. */
    canSave: texts.name.trim() !== '' && (keepsSecret || secret !== '') && isChanged,
    saving,
    message,
    setMessage,
    setText: (change: Partial<typeof texts>) => setTexts((now) => ({ ...now, ...change })),
    setSecret: (change: CredentialSecrets) => setEdited((now) => ({ ...now, ...change })),

    /** `complete` gives what the form makes by itself. */
    save: (onSaved: (saved: Credential) => void, complete?: () => Promise<Partial<CredentialInput>>) =>
      save(async () => {
        // Another key never keeps the passphrase of the one before.
        const shown = edited.privateKey === undefined ? secrets : { ...secrets, passphrase };
        const input = { id, ...texts, authType, ...shown, ...(await complete?.()) };
        const opened = credential && { id, ...openedTexts, authType, ...storedSecrets };
        onSaved(await saveCredential(input, opened));
      }),
  };
}

export type CredentialForm = ReturnType<typeof useCredentialForm>;
