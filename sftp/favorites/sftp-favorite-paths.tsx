import { Folder, Trash2 } from 'lucide-react';
import type { SFTPFavoriteScope } from '#core/hosts/sftp-favorite-records.ts';
import { deleteSFTPFavoritePath, listSFTPFavoritePaths } from '#core/hosts/sftp-favorites.host.ts';
import { shownName } from '#sftp/entries/remote-names.ts';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { PageLoadingState } from '#ui/controls/page-loading-state.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useSaving } from '#ui/form/use-saving.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryRow } from '#ui/library/library-row.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { useLibraryData } from '#ui/library/use-library-data.ts';
import styles from './sftp-favorite-paths.module.css';

interface SFTPFavoritePathsProps {
  visible: boolean;
  /** The server; each has its own folders. */
  scope: SFTPFavoriteScope;
  onNavigate: (path: string) => void;
  onClose: () => void;
}

/** The marked folders of a server: to go there, or to forget them. */
export function SFTPFavoritePaths({ visible, scope, onNavigate, onClose }: SFTPFavoritePathsProps) {
  const { t } = useTranslation('sftp');
  const { data: favorites, error } = useLibraryData(() => listSFTPFavoritePaths(scope));
  const { saving, message, setMessage, save } = useSaving();
  const remove = (id: string) => save(() => deleteSFTPFavoritePath(id));
  const close = () => {
    setMessage(null);
    onClose();
  };

  return (
    <FormSheet
      visible={visible}
      title={t('favorite.title')}
      message={message ?? error}
      showSaveAction={false}
      saving={saving}
      onClose={close}
    >
      {!favorites && !error && <PageLoadingState />}
      {favorites?.length === 0 && <Text className={styles.empty}>{t('favorite.empty')}</Text>}
      {favorites && favorites.length > 0 && (
        <RowGroup>
          {favorites.map(({ id, label, path }) => (
            <div key={id} className={styles.row}>
              <LibraryRow
                icon={Folder}
                title={shownName(label)}
                detail={shownName(path)}
                isCode
                accessibilityLabel={`${label}, ${path}`}
                onPress={() => {
                  close();
                  onNavigate(path);
                }}
              />
              <IconButton
                icon={Trash2}
                appearance="plain"
                className={styles.remove}
                accessibilityLabel={t('favorite.remove')}
                aria-description={label}
                disabled={saving}
                onClick={() => remove(id)}
              />
            </div>
          ))}
        </RowGroup>
      )}
    </FormSheet>
  );
}
