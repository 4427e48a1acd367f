/*
 * Opens the host form for the route: empty without a host id, otherwise once the stored host has
 * been read. Both ways lead back through the navigation when the form closes.
 */
import { getHost } from '#core/hosts/host-store.host.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { StoredRecordPage } from '#ui/library/stored-record-page.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { HostFormScreen } from './host-form-screen.tsx';

/** Adds a host, or edits the one that the parameter names. */
export function HostFormRoute() {
  const { t } = useTranslation('navigation');
  const { t: hostText } = useTranslation('hosts');
  const { hostId } = useParameters<'/host-form'>();
  if (!hostId) return <HostFormScreen host={null} onClose={navigation.back} />;
  // The key makes React build the page anew for another id, so neither the record read nor what
  // was typed for one host carries over to the next.
  return (
    <StoredRecordPage
      key={hostId}
      title={hostText('form.edit')}
      loadingLabel={t('routes.hostLoading')}
      failureTitle={t('routes.hostMissingTitle')}
      read={() => getHost(hostId)}
      missing={{
        title: t('routes.hostMissingTitle'),
        description: t('routes.hostMissingDescription'),
        actionLabel: t('routes.backToHosts'),
      }}
    >
      {(host) => <HostFormScreen host={host} onClose={navigation.back} />}
    </StoredRecordPage>
  );
}
