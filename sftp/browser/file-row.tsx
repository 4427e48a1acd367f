import { Ellipsis, File, Folder, Link } from 'lucide-react';
import { memo } from 'react';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { entryDetail } from '#sftp/entries/entry-detail.ts';
import { shownName } from '#sftp/entries/remote-names.ts';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Name } from '#ui/controls/name.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './file-row.module.css';

export interface FileRowHandlers {
  onOpen: (entry: SFTPEntry) => void;
  onMore: (entry: SFTPEntry) => void;
  onRename: (entry: SFTPEntry) => void;
  onDelete: (entry: SFTPEntry) => void;
}

/** One file or folder. A push aside uncovers what is done most. */
export const FileRow = memo(function FileRow({
  entry,
  isOpening,
  onOpen,
  onMore,
  onRename,
  onDelete,
}: FileRowHandlers & { entry: SFTPEntry; isOpening: boolean }) {
  const { t } = useTranslation('sftp');
  const name = shownName(entry.name);
  const RowIcon = entry.isSymlink ? Link : entry.isDir ? Folder : File;
  return (
    <SwipeableRow
      hasMenu
      actions={[
        {
          label: t('actions.rename'),
          accessibilityLabel: t('screen.edit', { name }),
          onPress: () => onRename(entry),
        },
        {
          label: t('actions.delete'),
          accessibilityLabel: t('screen.delete', { name }),
          tone: 'danger',
          onPress: () => onDelete(entry),
        },
      ]}
    >
      <div className={styles.row}>
        <button
          type="button"
          className={styles.press}
          aria-busy={isOpening || undefined}
          aria-label={`${t(entry.isDir ? 'screen.folder' : 'screen.file')} ${name}`}
          aria-description={entryDetail(entry)}
          onClick={() => onOpen(entry)}
        >
          <IconTile
            icon={RowIcon}
            tone={entry.isDir ? 'accent' : 'muted'}
            className={entry.isSymlink ? styles.link : undefined}
          />
          <span className={styles.texts}>
            <span className={styles.head}>
              <Name name={name} variant="rowName" />
              {entry.isSymlink && <span className={styles.badge}>LINK</span>}
            </span>
            <Text lines={1} variant="rowDetail" className={styles.detail}>
              {entryDetail(entry)}
            </Text>
          </span>
        </button>
        <IconButton
          icon={Ellipsis}
          appearance="plain"
          className={styles.more}
          accessibilityLabel={t('screen.more', { name })}
          onClick={() => onMore(entry)}
        />
      </div>
    </SwipeableRow>
  );
});
