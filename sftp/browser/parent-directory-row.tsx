import { CornerLeftUp } from 'lucide-react';
import { shownName } from '#sftp/entries/remote-names.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './parent-directory-row.module.css';

interface ParentDirectoryRowProps {
  path: string;
  onOpen: (path: string) => void;
}

export function ParentDirectoryRow({ path, onOpen }: ParentDirectoryRowProps) {
  const { t } = useTranslation('sftp');
  return (
    <button
      type="button"
      className={styles.row}
      aria-label={t('screen.parentDirectory')}
      onClick={() => onOpen(path)}
    >
      <IconTile icon={CornerLeftUp} />
      <span className={styles.texts}>
        <Text className={styles.dots}>..</Text>
        <Text lines={1} className={styles.path}>
          {shownName(path)}
        </Text>
      </span>
    </button>
  );
}
