import { useRef } from 'react';
import type { Credential } from '#core/credentials/credential-records.ts';
import { listCredentials } from '#core/credentials/credential-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { useFreshState } from '#ui/controls/use-fresh-state.ts';
import { NoteBox } from '#ui/form/note-box.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryContent } from '#ui/library/library-content.tsx';
import { LibraryRow } from '#ui/library/library-row.tsx';
import { PickerSheet } from '#ui/library/picker-sheet.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { useFocusEffect } from '#ui/navigation/screen.tsx';
import { SectionList } from '#ui/section-list/section-list.tsx';
import { waysToAddCredential } from './credential-add-menu.tsx';
import { credentialDetail, credentialIcon, findCredentials, isDesktopOnly } from './credential-texts.ts';

interface CredentialPickerSheetProps {
  visible: boolean;
  /** Empty: none yet. */
  selectedCredentialId: string;
  /** A password won't do. */
  onlyKeys?: boolean;
  onSelect: (credential: Credential) => void;
  onClose: () => void;
}

/** More than these are searched. */
const shortList = 6;

/** Chooses what a host logs in with. One that is added from here is chosen too. */
export function CredentialPickerSheet({
  visible,
  selectedCredentialId,
  onlyKeys = false,
  onSelect,
  onClose,
}: CredentialPickerSheetProps) {
  const { t } = useTranslation('credentials');
  const { t: commonText } = useTranslation('common');
  const library = useLibraryData(listUsableCredentials);
  const isFitting = ({ authType }: Credential) => !onlyKeys || authType === 'privateKey';
  const [query, setQuery] = useFreshState(visible, '');

  const idsBeforeLeaving = useRef<ReadonlySet<string> | null>(null);
  useFocusEffect(() => {
    const known = idsBeforeLeaving.current;
    idsBeforeLeaving.current = null;
    if (!known) return;
    listUsableCredentials().then(
      (credentials) => {
        const [added, ...others] = credentials.filter((one) => !known.has(one.id) && isFitting(one));
        if (added && others.length === 0) onSelect(added);
      },
      () => {}, // The list in the sheet tells of the failure.
    );
  });

  // The next screen opens once the sheet has gone.
  const afterClosing = useRef<(() => void) | null>(null);
  const leaveTo = (open: () => void) => {
    afterClosing.current = open;
    onClose();
  };
  const leave = () => {
    afterClosing.current?.();
    afterClosing.current = null;
  };
  const manage = () => leaveTo(() => navigation.push('/credentials'));
  const add = (kind: (typeof waysToAddCredential)[number]['kind']) =>
    leaveTo(() => {
      idsBeforeLeaving.current = library.data && new Set(library.data.map(({ id }) => id));
      navigation.push('/credential-form', { kind });
    });

  const isSearched = query !== '' || (library.data?.length ?? 0) > shortList;
  return (
    <PickerSheet
      visible={visible}
      title={t('selectTitle')}
      search={isSearched ? { text: query, placeholder: t('searchPlaceholder'), onChange: setQuery } : null}
      action={{ label: commonText('actions.manage'), onPress: manage }}
      onClose={onClose}
      onClosed={leave}
    >
      <LibraryContent
        library={library}
        loadingLabel={t('loading')}
        failureTitle={commonText('states.failed')}
      >
        {(credentials) => {
          const found = findCredentials(credentials.filter(isFitting), query);
          if (found.length > 0) {
            return (
              <SectionList sections={[{ id: 'found', items: found }]} keyOf={({ id }) => id}>
                {option}
              </SectionList>
            );
          }
          if (query)
            return (
              <EmptyState compact title={t('empty.searchTitle')} description={t('empty.searchDescription')} />
            );
          // The rows below add one.
          return (
            <NoteBox>
              {onlyKeys ? i18n.t('sync:zorvane.noPrivateKeysTitle') : t('empty.availableTitle')}
            </NoteBox>
          );
        }}
      </LibraryContent>
      <RowGroup>
        {waysToAddCredential
          .filter(({ kind }) => !onlyKeys || kind !== 'password')
          .map(({ kind, title, icon }) => (
            <LibraryRow key={kind} icon={icon} title={t(title)} onPress={() => add(kind)} />
          ))}
      </RowGroup>
    </PickerSheet>
  );

  function option(credential: Credential) {
    return (
      <LibraryRow
        icon={credentialIcon(credential)}
        title={credential.name}
        detail={credentialDetail(credential)}
        selected={credential.id === selectedCredentialId}
        accessibilityLabel={t('actions.select', { name: credential.name })}
        onPress={() => {
          onSelect(credential);
          onClose();
        }}
      />
    );
  }
}

const listUsableCredentials = async () =>
  (await listCredentials()).filter((credential) => !isDesktopOnly(credential));
