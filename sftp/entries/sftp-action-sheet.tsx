import { Copy, Download, FileText, FolderOpen, Image, KeyRound, Pencil, Star, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { ActionSheet, type ActionSheetAction } from '#ui/controls/action-sheet.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { formatFileSize } from './format-file-size.ts';
import {
  imagePreviewLimit,
  isImageFile,
  isImagePreviewable,
  isTextFile,
  isTextPreviewable,
  textPreviewLimit,
} from './previews.ts';
import { shownName } from './remote-names.ts';

type EntryAction = (entry: SFTPEntry) => void;

interface SFTPActionSheetProps {
  /** Null: the sheet is closed. */
  entry: SFTPEntry | null;
  busy: boolean;
  onClose: () => void;
  onOpen: EntryAction;
  onFavorite: EntryAction;
  onPreview: EntryAction;
  onPreviewImage: EntryAction;
  onDownload: EntryAction;
  onCopyPath: EntryAction;
  onRename: EntryAction;
  onPermissions: EntryAction;
  onDelete: EntryAction;
}

/** All that can be done with one file or folder. */
export function SFTPActionSheet({ entry, busy, onClose, ...run }: SFTPActionSheetProps) {
  const { t } = useTranslation('sftp');
  // The sheet keeps its content while it slides away.
  const [shown, setShown] = useState(entry);
  if (entry && entry !== shown) setShown(entry);
  return (
    <ActionSheet
      visible={entry !== null}
      title={shownName(shown?.name ?? '')}
      description={shownName(shown?.path ?? '')}
      actions={shown ? actionsFor(shown) : []}
      showSeparators={false}
      cancelLabel={t('actions.close')}
      busy={busy}
      onClose={onClose}
    />
  );

  function actionsFor(to: SFTPEntry): ActionSheetAction[] {
    const forFolder: ActionSheetAction[] = [
      { key: 'open', label: t('actions.openDirectory'), icon: FolderOpen, onPress: () => run.onOpen(to) },
      { key: 'favorite', label: t('favorite.collect'), icon: Star, onPress: () => run.onFavorite(to) },
    ];
    const text = {
      key: 'preview',
      label: t('actions.previewText'),
      ...(!isTextPreviewable(to) && {
        disabled: true,
        detail: t('screen.previewLimit', { size: formatFileSize(textPreviewLimit) }),
      }),
      icon: FileText,
      onPress: () => run.onPreview(to),
    };
    const image = {
      key: 'preview-image',
      label: t('actions.previewImage'),
      ...(!isImagePreviewable(to) && {
        disabled: true,
        detail: t('screen.imagePreviewLimit', { size: formatFileSize(imagePreviewLimit) }),
      }),
      icon: Image,
      onPress: () => run.onPreviewImage(to),
    };
    const forFile: ActionSheetAction[] = [
      ...(isTextFile(to) ? [text] : []),
      ...(isImageFile(to) ? [image] : []),
      { key: 'download', label: t('actions.download'), icon: Download, onPress: () => run.onDownload(to) },
    ];
    return [
      ...(to.isDir ? forFolder : forFile),
      { key: 'copy-path', label: t('actions.copyPath'), icon: Copy, onPress: () => run.onCopyPath(to) },
      { key: 'rename', label: t('actions.rename'), icon: Pencil, onPress: () => run.onRename(to) },
      {
        key: 'permissions',
        label: t('actions.permissions'),
        icon: KeyRound,
        onPress: () => run.onPermissions(to),
      },
      {
        key: 'delete',
        label: t('actions.delete'),
        icon: Trash2,
        tone: 'danger',
        separated: true,
        onPress: () => run.onDelete(to),
      },
    ];
  }
}
