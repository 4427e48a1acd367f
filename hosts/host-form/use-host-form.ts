/*
 * Joins a host's draft with the stored secrets, credentials, proxies, groups and jump hosts that
 * the form needs beside it. From these it works out whether the draft can be saved and which
 * problem to show, and returns one object for the parts of the form to share. The loads run
 * independently, so lists may still be empty at first, but saving waits until the secrets are
 * settled.
 */
import { useEffect, useMemo, useState } from 'react';
import type { Credential } from '#core/credentials/credential-records.ts';
import { listCredentials } from '#core/credentials/credential-store.host.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { Host, HostSecrets } from '#core/hosts/host.ts';
import { listHostGroups } from '#core/hosts/host-group-store.host.ts';
import { getHostSecrets, saveHost } from '#core/hosts/host-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { listNetworkProxies } from '#core/network-proxies/network-proxy-store.host.ts';
import { justSaved } from '#hosts/host-list/just-saved.ts';
import { useForm } from '#ui/form/use-form.ts';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { type HostFormDraft, hostFormDraft } from './host-form-draft.ts';
import { canSaveHost, findRouteProblem, hostInput } from './host-input.ts';
import { useJumpHosts } from './use-jump-hosts.ts';

/** The draft of a host, what is loaded beside it, and its way into the store. */
export function useHostForm(host: Host | null, onSaved: () => void) {
  const form = useForm(() => hostFormDraft(host ?? undefined));
  const { draft, change } = form;
  /** Null while they are read. */
  const [secrets, setSecrets] = useState<HostSecrets | null>(host ? null : {});
  // Kept apart because a failed read leaves the secrets as {}, which alone would look like a host
  // that has none.
  const [secretsError, setSecretsError] = useState<string | null>(null);
  const credentials = useLibraryData(listCredentials);
  const proxies = useLibraryData(listNetworkProxies);
  const groups = useLibraryData(listHostGroups);
  // The list loads only once the draft uses jump mode or the returned load is called.
  const jumpHosts = useJumpHosts(host?.id, draft.connectMode === 'jump');

  const hostId = host?.id;
  // A new host has no id and starts with {}, so there is nothing to read. A failure also ends in
  // {} and not null, since null would keep canSave false for good.
  useEffect(() => {
    if (!hostId) return;
    getHostSecrets(hostId).then(setSecrets, (error) => {
      setSecrets({});
      setSecretsError(translateError(error));
    });
  }, [hostId]);

  const storedSecrets = secrets ?? {};
  const hasStoredOtpSecret =
    // One that can't be read is still there.
    Boolean(storedSecrets.otpSecret) || (secretsError !== null && host?.otpEnabled === true);
  const canSave = useMemo(
    () =>
      canSaveHost(draft, {
        credentials: credentials.data,
        proxies: proxies.data,
        jumpHostIds: jumpHosts.allowedIds,
        hasStoredOtpSecret,
      }),
    [draft, credentials.data, proxies.data, jumpHosts.allowedIds, hasStoredOtpSecret],
  );
  // Only the first error in this order is shown; a later one appears when those before it are
  // null.
  const loadError = secretsError ?? credentials.error ?? proxies.error ?? groups.error ?? jumpHosts.error;
  // Hops left in the draft under another mode raise no problem.
  const routeProblem = draft.connectMode === 'jump' ? findRouteProblem(draft.jumpHostIds, jumpHosts) : null;

  // The spread must come first: the save below replaces the one from useForm, which it calls
  // itself.
  return {
    ...form,
    storedSecrets,
    credentials: credentials.data ?? [],
    proxies: proxies.data ?? [],
    groups: groups.data ?? [],
    jumpHosts,
    /** What is wrong without the user having typed it. */
    problem: loadError ?? (routeProblem && i18n.t(routeProblem)),
    canSave: canSave && secrets !== null,
    // Mode and id go in one change, so the draft never holds the new id under the old mode.
    takeCredential: ({ id }: Credential) => change({ authMode: 'credential', credentialId: id }),

    save: () =>
      form.save(
        (asOpened) => {
          // The draft and the form as opened go through the same conversion with the same secrets,
          // so differences between the two results come from the edits.
          const input = (content: HostFormDraft) => hostInput(content, host, storedSecrets);
          return saveHost(input(draft), asOpened(host && input(form.opened), { ...host, ...storedSecrets }));
        },
        (saved) => {
          // Without a saved host only this step is skipped; onSaved runs either way.
          if (saved) justSaved.set(saved);
          onSaved();
        },
      ),
  };
}

/**
 * Taken from the hook's result, so a change to the returned object reaches the cards' types by
 * itself.
 */
export type HostForm = ReturnType<typeof useHostForm>;
