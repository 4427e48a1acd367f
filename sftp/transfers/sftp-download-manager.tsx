import { useEffect, useEffectEvent, useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import {
  type DownloadedFile,
  deleteDownloadedFile,
  listDownloadedFiles,
  openDownloadedFile,
  shareDownloadedFile,
  subscribeSFTPDownloads,
} from './download-store.ts';
import { DownloadedFileRow } from './downloaded-file-row.tsx';

interface SFTPDownloadManagerProps {
  visible: boolean;
  onClose: () => void;
}

/** The files that have come to this device, from whatever server. */
export function SFTPDownloadManager({ visible, onClose }: SFTPDownloadManagerProps) {
  const { t } = useTranslation('sftp');
  const [files, setFiles] = useState<DownloadedFile[]>([]);
  const load = useEffectEvent(() => {
    listDownloadedFiles().then(setFiles, (error) => showOperationError(t('downloads.loadFailed'), error));
  });

  useEffect(() => subscribeSFTPDownloads(() => load()), []);
  useEffect(() => {
    if (!visible) return;
    load();
    // Other apps may have removed some meanwhile.
    return platform().appState.listen((state) => {
      if (state === 'active') load();
    });
  }, [visible]);

  return (
    <FormSheet
      visible={visible}
      title={t('downloads.title')}
      closeLabel={t('actions.close')}
      showSaveAction={false}
      onClose={onClose}
    >
      {files.length > 0 ? (
        <RowGroup>
          {files.map((file) => (
            <DownloadedFileRow
              key={file.uri}
              file={file}
              onOpen={open}
              onShare={share}
              onDelete={askToRemove}
            />
          ))}
        </RowGroup>
      ) : (
        <EmptyState title={t('downloads.emptyTitle')} description={t('downloads.emptyDescription')} />
      )}
    </FormSheet>
  );
}

const open = ({ uri }: DownloadedFile) =>
  openDownloadedFile(uri).catch((error) => showOperationError(i18n.t('sftp:downloads.openFailed'), error));

const share = ({ uri, name }: DownloadedFile) =>
  shareDownloadedFile(uri, i18n.t('sftp:screen.shareTitle', { name })).catch((error) =>
    showOperationError(i18n.t('sftp:screen.shareFailed'), error),
  );

const askToRemove = ({ uri, name }: DownloadedFile) =>
  askToDelete({
    title: i18n.t('sftp:downloads.removeTitle'),
    message: i18n.t('sftp:downloads.removeDescription', { name }),
    confirmLabel: i18n.t('sftp:downloads.removeAction'),
    failureTitle: i18n.t('sftp:downloads.removeFailed'),
    run: () => deleteDownloadedFile(uri),
  });
