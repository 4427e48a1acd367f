/*
 * Decides how the host form opens: at once and empty for a new host, or after reading the stored
 * one. Until the form can show, the page is either loading or says that the host is missing or
 * couldn't be read, with a way back.
 */
import { useEffect, useState } from 'react';
import { translateError } from '../core/errors/translate-error.ts';
import type { Host } from '../core/hosts/host.ts';
import { getHost } from '../core/hosts/host-store.ts';
import { EmptyState } from '../ui/controls/empty-state.tsx';
import { PageLoadingState } from '../ui/controls/page-loading-state.tsx';
import { Screen } from '../ui/controls/screen.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import { navigation } from '../ui/navigation/navigation.ts';
import { useParameters } from '../ui/navigation/screen.tsx';
import { HostFormScreen } from './host-form-screen.tsx';

/** Adds a host, or edits the one that the parameter names. */
export function HostFormRoute() {
  const { hostId } = useParameters<'/host-form'>();
  if (!hostId) return <HostFormScreen host={null} onClose={navigation.back} />;
  // The key gives each host id its own component, so a host or an error from the previous id is
  // not carried over.
  return <StoredHostForm key={hostId} hostId={hostId} />;
}

function StoredHostForm({ hostId }: { hostId: string }) {
  const { t } = useTranslation('navigation');
  // Undefined means still reading, while null means that the reading found no host. Only the first
  // shows the loading state, and only as long as there is no error.
  const [host, setHost] = useState<Host | null>();
  const [error, setError] = useState<string>();

  useEffect(() => {
    // A failed reading leaves the host undefined, so the error is what ends the loading state and
    // replaces the description.
    getHost(hostId).then(setHost, (reason) => setError(translateError(reason)));
  }, [hostId]);

  if (host) return <HostFormScreen host={host} onClose={navigation.back} />;
  return (
    <Screen>
      {host === undefined && !error ? (
        <PageLoadingState label={t('routes.hostLoading')} />
      ) : (
        <EmptyState
          title={t('routes.hostMissingTitle')}
          description={error ?? t('routes.hostMissingDescription')}
          actionLabel={t('routes.backToHosts')}
          onAction={navigation.back}
        />
      )}
    </Screen>
  );
}
