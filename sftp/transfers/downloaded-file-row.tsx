import { FileDown, Share2, Trash2 } from 'lucide-react';
import { formatFileTime } from '#sftp/entries/entry-detail.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { LibraryRow } from '#ui/library/library-row.tsx';
import type { DownloadedFile } from './download-store.ts';
import styles from './downloaded-file-row.module.css';

interface DownloadedFileRowProps {
  file: DownloadedFile;
  onOpen: (file: DownloadedFile) => void;
  onShare: (file: DownloadedFile) => void;
  onDelete: (file: DownloadedFile) => void;
}

export function DownloadedFileRow({ file, onOpen, onShare, onDelete }: DownloadedFileRowProps) {
  const { t } = useTranslation('sftp');
  const { name, size, modificationTime } = file;
  return (
    <div className={styles.row}>
      <LibraryRow
        icon={FileDown}
        title={name}
        detail={`${formatFileSize(size)} · ${formatFileTime(modificationTime)}`}
        accessibilityLabel={t('downloads.open', { name })}
        onPress={() => onOpen(file)}
      />
      <IconButton
        icon={Share2}
        appearance="plain"
        accessibilityLabel={t('downloads.share', { name })}
        onClick={() => onShare(file)}
      />
      <IconButton
        icon={Trash2}
        appearance="plain"
        className={styles.remove}
        accessibilityLabel={t('downloads.remove', { name })}
        onClick={() => onDelete(file)}
      />
    </div>
  );
}
