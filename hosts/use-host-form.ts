import { useEffect, useState } from 'react';
import type { Credential } from '../core/credentials/credential-records.ts';
import { listCredentials } from '../core/credentials/credential-store.ts';
import { translateError } from '../core/errors/translate-error.ts';
import type { Host } from '../core/hosts/host.ts';
import { getHostSecrets, saveHost } from '../core/hosts/host-store.ts';
import { useFocusEffect } from '../ui/navigation/screen.tsx';
import { canSaveHost, hostFormDraft, hostInput } from './host-form-draft.ts';

/** The draft of a host, what is loaded beside it, and its way into the store. */
export function useHostForm(host: Host | null, onSaved: () => void) {
  const [draft, change] = useState(() => hostFormDraft(host));
  const [credentials, setCredentials] = useState<readonly Credential[]>([]);
  const [storedPassword, setStoredPassword] = useState('');
  const [message, setMessage] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);
  const canSave = canSaveHost(draft, credentials);
  const showError = (error: unknown) => setMessage(translateError(error));

  useFocusEffect(() => {
    listCredentials().then((all) => setCredentials(all.filter(isUsable)), showError);
  });

  const hostId = host?.id;
  useEffect(() => {
    if (!hostId) return;
    getHostSecrets(hostId).then(
      ({ password = '' }) => setStoredPassword(password),
      (error) => setMessage(translateError(error)),
    );
  }, [hostId]);

  return {
    draft,
    change,
    credentials,
    storedPassword,
    message,
    saving,
    canSave,

    takeCredential(credential: Credential) {
      setCredentials((all) => (all.some(({ id }) => id === credential.id) ? all : [...all, credential]));
      change((now) => ({ ...now, authMode: 'credential', credentialId: credential.id }));
    },

    async save() {
      if (!canSave || saving) return;
      setSaving(true);
      setMessage(null);
      try {
        await saveHost(hostInput(draft, host));
        onSaved();
      } catch (error) {
        showError(error);
      } finally {
        setSaving(false);
      }
    },
  };
}

/** Local keys and agents belong to the computer that they came from. */
const isUsable = ({ authType }: Credential) => authType === 'password' || authType === 'privateKey';
