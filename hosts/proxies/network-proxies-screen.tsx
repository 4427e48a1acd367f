/*
 * Lists the stored proxies, and adds, edits or deletes them. One form state, made here by
 * useNetworkProxyForm, is shared with the sheet below the list: the add button, the empty state, a
 * press on a row and the proxyId parameter lead to form.open, and the sheet shows what that puts
 * in the draft. Deletion goes past the form, through askToDelete, and its button is disabled for a
 * proxy that hosts still refer to.
 */
import { Network, Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import {
  deleteNetworkProxy,
  type ListedNetworkProxy,
  listNetworkProxies,
} from '#core/network-proxies/network-proxy-store.host.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { AddButton } from '#ui/library/add-button.tsx';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { LibraryPage } from '#ui/library/library-page.tsx';
import { LibraryRow } from '#ui/library/library-row.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useParameters } from '#ui/navigation/screen.tsx';
import { SectionList } from '#ui/section-list/section-list.tsx';
import styles from './network-proxies-screen.module.css';
import { NetworkProxySheet } from './network-proxy-sheet.tsx';
import { useNetworkProxyForm } from './use-network-proxy-form.ts';

/** The proxies that hosts can be reached through. */
export function NetworkProxiesScreen() {
  const { t } = useTranslation('networkProxies');
  const { t: commonText } = useTranslation('common');
  const library = useLibraryData(listNetworkProxies);
  const form = useNetworkProxyForm();
  const { proxyId } = useParameters<'/network-proxies'>();
  // Undefined while the list loads, without a proxyId, and when no listed proxy has that id. The
  // effect below then does nothing, and runs again once the list is there.
  const wanted = library.data?.find(({ id }) => id === proxyId);
  const { open } = form;
  // The form hook makes a new open on each call, so this runs far more often than the parameter
  // changes. Clearing proxyId is what ends it: wanted becomes undefined and the sheet isn't begun
  // again over a draft in progress.
  useEffect(() => {
    if (!wanted) return;
    // Once: who has closed it doesn't want it again after a reload.
    navigation.setParameters('/network-proxies', { proxyId: undefined });
    open(wanted);
  }, [wanted, open]);
  return (
    <LibraryPage title={t('title')} action={<AddButton label={t('add')} onPress={() => form.open()} />}>
      <LibraryContent library={library} failureTitle={commonText('states.failed')}>
        {(proxies) =>
          proxies.length > 0 ? (
            <SectionList sections={[{ id: 'proxies', items: proxies }]} keyOf={({ id }) => id}>
              {row}
            </SectionList>
          ) : (
            <EmptyState
              title={t('title')}
              description={t('empty')}
              actionLabel={t('add')}
              onAction={() => form.open()}
            />
          )
        }
      </LibraryContent>
      <NetworkProxySheet form={form} />
    </LibraryPage>
  );

  // Draws one item for SectionList. hostRefCount decides two things together: with 2, the row
  // notes the two references and its delete button is disabled; with 0, the note is left out and
  // the button works.
  function row(proxy: ListedNetworkProxy) {
    const { name, type, address, port, hostRefCount } = proxy;
    return (
      <div className={styles.row}>
        <LibraryRow
          icon={Network}
          title={name}
          detail={`${type.toUpperCase()} · ${address}:${port}`}
          note={hostRefCount > 0 ? t('references', { count: hostRefCount }) : undefined}
          onPress={() => form.open(proxy)}
        />
        <IconButton
          icon={Trash2}
          appearance="plain"
          className={styles.remove}
          accessibilityLabel={`${commonText('actions.delete')} ${name}`}
          disabled={hostRefCount > 0}
          onClick={() => confirmDeletion(proxy)}
        />
      </div>
    );
  }
}

/**
 * Stands outside the component, where hooks can't be called, so it takes its texts from i18n with
 * the namespace written in front of the key.
 */
const confirmDeletion = ({ id, name }: ListedNetworkProxy) =>
  askToDelete({
    title: i18n.t('networkProxies:deleteTitle'),
    message: i18n.t('networkProxies:deleteConfirm', { name }),
    record: { kind: 'other', id },
    failureTitle: i18n.t('common:states.failed'),
    run: () => deleteNetworkProxy(id),
  });
