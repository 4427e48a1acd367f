import { pickLocalSyncDirectory } from '#sync/remote/pick-sync-directory.ts';
import type { SyncAction } from '#sync/screens/use-sync-action.ts';
import { SelectionFieldRow } from '#ui/controls/selection-field-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import type { DraftProps } from './draft.ts';

export function LocalFolderField({ draft, setDraft, action }: DraftProps & { action: SyncAction }) {
  const { t } = useTranslation('sync');
  const { root, displayName } = draft.localFolder;
  const pick = () =>
    action.run('pick-folder', async () => {
      const localFolder = await pickLocalSyncDirectory(root);
      setDraft((current) => ({ ...current, localFolder }));
    });
  return (
    <SelectionFieldRow
      label={t('settings.fields.localFolder')}
      required
      value={displayName || t(root ? 'settings.fields.folderSelected' : 'settings.fields.notSelected')}
      disabled={action.busy === 'pick-folder'}
      onPress={() => void pick()}
    />
  );
}
