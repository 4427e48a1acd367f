import { useEffect, useEffectEvent, useState } from 'react';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { i18n } from '#core/localization/i18n.ts';
import { showOperationError } from '#ui/alerts/show-operation-error.ts';
import { openRemoteTextFile, type RemoteTextFile } from './remote-text-file.ts';

/** Reads the file that the editor shows. Null until it is there; `onFailed` closes the editor. */
export function useTextFile(
  sessionId: string,
  entry: SFTPEntry | null,
  onFailed: () => void,
): RemoteTextFile | null {
  const [file, setFile] = useState<RemoteTextFile | null>(null);
  const fail = useEffectEvent((error: unknown) => {
    onFailed();
    void showOperationError(i18n.t('sftp:screen.previewFailed'), error);
  });
  useEffect(() => {
    if (!entry) return;
    let isWanted = true;
    openRemoteTextFile(sessionId, entry).then(
      (opened) => isWanted && setFile(opened),
      (error) => isWanted && fail(error),
    );
    return () => {
      isWanted = false;
    };
  }, [sessionId, entry]);
  return file;
}
