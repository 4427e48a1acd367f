import { velmoraFiles } from '#core/private-storage.ts';
import { readPageMark } from '#platform/page/page-meta.ts';
import { platform } from '#platform/platform.ts';
import type { SFTPTransfer } from '#session/sftp-transfer.ts';

/** This one, when it runs on another machine than the app: its user wants what he downloads there, too. */
export const browserToSaveIn = (): Pick<SFTPTransfer, 'browser'> =>
  platform().distantMachine === null ? {} : { browser: readPageMark().browser };

/** To where the browser keeps its downloads. */
export async function saveInBrowser(name: string): Promise<void> {
  const file = (await velmoraFiles().listDownloads()).find((each) => each.name === name);
  if (!file) return;
  const link = document.createElement('a');
  link.href = platform().files.pageAddress(file.uri);
  link.download = name;
  link.click();
}
