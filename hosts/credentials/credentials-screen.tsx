import { useState } from 'react';
import type { Credential } from '#core/credentials/credential-records.ts';
import {
  areCredentialsGuarded,
  deleteCredential,
  listCredentials,
} from '#core/credentials/credential-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { showMessage } from '#ui/alerts/show-message.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { LibraryPage } from '#ui/library/library-page.tsx';
import { LibraryRow } from '#ui/library/library-row.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { CredentialAddMenu } from './credential-add-menu.tsx';
import { credentialDetail, credentialIcon, findCredentials, isDesktopOnly } from './credential-texts.ts';

const readCredentials = async () => {
  const [credentials, areGuarded] = await Promise.all([listCredentials(), areCredentialsGuarded()]);
  return { credentials, areGuarded };
};

/** The logins that hosts refer to. */
export function CredentialsScreen() {
  const { t } = useTranslation('credentials');
  const { t: commonText } = useTranslation('common');
  const library = useLibraryData(readCredentials);
  const [query, setQuery] = useState('');
  return (
    <LibraryPage
      title={t('title')}
      action={<CredentialAddMenu />}
      search={{ text: query, placeholder: t('searchPlaceholder'), onChange: setQuery }}
    >
      <LibraryContent
        library={library}
        loadingLabel={t('loading')}
        failureTitle={commonText('states.failed')}
      >
        {({ credentials, areGuarded }) => {
          const found = findCredentials(credentials, query);
          if (found.length > 0) {
            return (
              <SectionList
                sections={[{ id: 'saved', caption: t('sections.saved'), items: found }]}
                keyOf={({ id }) => id}
              >
                {(credential) => <CredentialRow credential={credential} />}
              </SectionList>
            );
          }
          if (query)
            return <EmptyState title={t('empty.searchTitle')} description={t('empty.searchDescription')} />;
          const description = areGuarded ? 'empty.firstDescription' : 'empty.firstUnguarded';
          return <EmptyState title={t('empty.firstTitle')} description={t(description)} />;
        }}
      </LibraryContent>
    </LibraryPage>
  );
}

function CredentialRow({ credential }: { credential: Credential }) {
  const { t } = useTranslation('credentials');
  const { t: commonText } = useTranslation('common');
  const { name } = credential;
  const isUsable = !isDesktopOnly(credential);
  return (
    <SwipeableRow
      actions={[
        {
          label: commonText('actions.delete'),
          accessibilityLabel: t('actions.delete', { name }),
          tone: 'danger',
          onPress: () => confirmDeletion(credential),
        },
      ]}
    >
      <LibraryRow
        icon={credentialIcon(credential)}
        tone={isUsable ? 'accent' : 'muted'}
        title={name}
        detail={credentialDetail(credential)}
        showChevron={isUsable}
        accessibilityLabel={t('actions.edit', { name })}
        onPress={() => {
          if (isUsable) navigation.push('/credential-form', { credentialId: credential.id });
          else void explainDesktopOnly();
        }}
      />
    </SwipeableRow>
  );
}

const confirmDeletion = ({ id, name }: Credential) =>
  askToDelete({
    title: i18n.t('credentials:confirmations.deleteTitle'),
    message: i18n.t('credentials:confirmations.deleteDescription', { name }),
    record: { kind: 'credential', id },
    failureTitle: i18n.t('credentials:confirmations.deleteFailed'),
    run: () => deleteCredential(id),
  });

const explainDesktopOnly = () =>
  showMessage(i18n.t('credentials:unavailable.title'), i18n.t('credentials:unavailable.description'));
