import { useEffect, useMemo, useState } from 'react';
import type { Credential } from '#core/credentials/credential-records.ts';
import { listCredentials } from '#core/credentials/credential-store.host.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { Host, HostSecrets } from '#core/hosts/host.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { getHostSecrets, saveHost } from '#core/hosts/host-store.host.ts';
import { listNetworkProxies } from '#core/network-proxies/network-proxy-store.host.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { useSaving } from '#ui/library/use-saving.ts';
import { type HostFormDraft, hostFormDraft } from './host-form-draft.ts';
import { canSaveHost, hostInput } from './host-input.ts';
import { useJumpHosts } from './use-jump-hosts.ts';

/** The draft of a host, what is loaded beside it, and its way into the store. */
export function useHostForm(host: Host | null, onSaved: () => void) {
  // Known before the first save, so that a second try never makes a second host.
  const [id] = useState(() => host?.id ?? createVelmoraId());
  const [draft, setDraft] = useState(() => hostFormDraft(host ?? undefined));
  const [storedSecrets, setStoredSecrets] = useState<HostSecrets>({});
  const [secretsError, setSecretsError] = useState<string | null>(null);
  const { saving, message, save } = useSaving();
  const credentials = useLibraryData(listCredentials);
  const proxies = useLibraryData(listNetworkProxies);
  const groups = useLibraryData(listHostGroups);
  const jumpHosts = useJumpHosts(host?.id, draft.connectMode === 'jump');

  const hostId = host?.id;
  useEffect(() => {
    if (!hostId) return;
    getHostSecrets(hostId).then(setStoredSecrets, (error) => setSecretsError(translateError(error)));
  }, [hostId]);

  const canSave = useMemo(
    () =>
      canSaveHost(draft, {
        credentials: credentials.data,
        proxies: proxies.data,
        jumpHostIds: jumpHosts.allowedIds,
        // One that can't be read is still there.
        hasStoredOtpSecret:
          Boolean(storedSecrets.otpSecret) || (secretsError !== null && host?.otpEnabled === true),
      }),
    [draft, credentials.data, proxies.data, jumpHosts.allowedIds, storedSecrets, secretsError, host],
  );
  const loadError = secretsError ?? credentials.error ?? proxies.error ?? groups.error ?? jumpHosts.error;

  return {
    draft,
    change: (changes: Partial<HostFormDraft>) => setDraft((now) => ({ ...now, ...changes })),
    storedSecrets,
    credentials: credentials.data ?? [],
    proxies: proxies.data ?? [],
    groups: groups.data ?? [],
    jumpHosts,
    message: message ?? loadError,
    saving,
    canSave,
    takeCredential: ({ id }: Credential) =>
      setDraft((now) => ({ ...now, authMode: 'credential', credentialId: id })),

    save: () =>
      canSave &&
      save(async () => {
        const input = (content: HostFormDraft) => ({ ...hostInput(content, host, storedSecrets), id });
        await saveHost(input(draft), host ? input(hostFormDraft(host)) : undefined);
        onSaved();
      }),
  };
}

export type HostForm = ReturnType<typeof useHostForm>;
