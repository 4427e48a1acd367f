import { CornerLeftUp, Folder as FolderIcon, FolderPlus } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { NativeTextPrompt } from '#ui/controls/native-text-prompt.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import styles from './directory-picker.module.css';
import { type DirectoryQuestion, directoryQueue } from './pick-directory.ts';
import { useDirectory } from './use-directory.ts';

/** Stands once in the app and shows what is asked through `directoryQueue`. */
export function DirectoryPicker() {
  const shown = useSyncExternalStore(directoryQueue.listen, directoryQueue.shown);
  return shown && <DirectorySheet visible={shown.isOpen} question={shown.question} />;
}

function DirectorySheet({ visible, question }: { visible: boolean; question: DirectoryQuestion }) {
  const { t } = useTranslation('sftp');
  const { t: commonText } = useTranslation('common');
  const { directory, message, setMessage, open } = useDirectory(question);
  const [saving, setSaving] = useState(false);
  const [isNaming, setIsNaming] = useState(false);

  const choose = async () => {
    if (!directory) return;
    setSaving(true);
    try {
      await question.folders.grant(directory.uri);
      directoryQueue.answer({ uri: directory.uri, name: directory.name });
    } catch (error) {
      setMessage(translateError(error));
    } finally {
      setSaving(false);
    }
  };
  const create = async (name: string) => {
    if (directory) await open((await question.folders.create(directory.uri, name.trim())).uri);
  };

  return (
    <>
      <FormSheet
        visible={visible}
        title={directory?.name ?? t('screen.folder')}
        message={message}
        saveLabel={commonText('actions.select')}
        saving={saving}
        canSave={directory !== null}
        contentKey={directory?.uri ?? ''}
        onSave={choose}
        onClose={() => directoryQueue.answer(null)}
        onClosed={() => directoryQueue.showNext()}
      >
        {directory ? (
          <>
            <Text variant="code" className={styles.path}>
              {directory.path}
            </Text>
            <RowGroup density="compact">
              {directory.parentUri && (
                <SettingsRow
                  icon={CornerLeftUp}
                  density="compact"
                  title={t('screen.parentDirectory')}
                  showChevron={false}
                  onPress={() => open(directory.parentUri ?? directory.uri)}
                />
              )}
              <SettingsRow
                icon={FolderPlus}
                density="compact"
                title={t('screen.newDirectory')}
                showChevron={false}
                onPress={() => setIsNaming(true)}
              />
            </RowGroup>
            {directory.folders.length > 0 && (
              <RowGroup density="compact">
                {directory.folders.map(({ uri, name }) => (
                  <SettingsRow
                    key={uri}
                    icon={FolderIcon}
                    iconColor="var(--accent-text)"
                    iconBackgroundColor="var(--accent-soft)"
                    density="compact"
                    title={name}
                    onPress={() => open(uri)}
                  />
                ))}
              </RowGroup>
            )}
          </>
        ) : (
          !message && <PageLoadingState />
        )}
      </FormSheet>
      <NativeTextPrompt
        visible={isNaming}
        title={t('screen.newDirectory')}
        message={t('screen.createDescription', { path: directory?.path ?? '' })}
        cancelLabel={commonText('actions.cancel')}
        confirmLabel={commonText('actions.create')}
        validate={isFolderName}
        onClose={() => setIsNaming(false)}
        onSubmit={create}
      />
    </>
  );
}

const isFolderName = (text: string) => !/^\.{0,2}$|[\\/]/.test(text.trim());
