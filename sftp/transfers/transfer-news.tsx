import { useEffect } from 'react';
import { reportError } from '#core/errors/report-error.ts';
import { pageBeginnings } from '#platform/shared-state.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { copyPickedFiles, pickedFiles } from './picked-files.ts';
import { tellEnds } from './tell-ends.ts';

/** Draws nothing. Does a page's part in all transfers, whichever page has begun them and whatever this one shows. */
export function TransferNews() {
  useEffect(() => {
    const look = () => {
      void copyPickedFiles();
      tellEnds();
    };
    const begin = () => void sshSessionManager.beginReading([...pickedFiles.keys()]).then(look, reportError);
    begin();
    const unlisteners = [pageBeginnings.listen(begin), sshSessionManager.subscribeTransferStore(look)];
    return () => {
      for (const unlisten of unlisteners) unlisten();
    };
  }, []);
  return null;
}
