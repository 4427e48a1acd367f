import { CornerLeftUp } from 'lucide-react';
import { shownName } from '#sftp/entries/remote-names.ts';
import { IconTile } from '#ui/controls/icon-tile.tsx';
import { Name } from '#ui/controls/name.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './parent-directory-row.module.css';

interface ParentDirectoryRowProps {
  path: string;
  isOpening: boolean;
  onOpen: (path: string) => void;
}

export function ParentDirectoryRow({ path, isOpening, onOpen }: ParentDirectoryRowProps) {
  const { t } = useTranslation('sftp');
  return (
    <button
      type="button"
      className={styles.row}
      aria-label={t('screen.parentDirectory')}
      aria-busy={isOpening || undefined}
      onClick={() => onOpen(path)}
    >
      <IconTile icon={CornerLeftUp} />
      <span className={styles.texts}>
        <Text className={styles.dots}>..</Text>
        <Name name={shownName(path)} className={styles.path} />
      </span>
    </button>
  );
}
