import type { Unlisten } from '#contract/listen.ts';
import { reportError } from '#core/errors/report-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { sshSessionManager } from '#session/sessions.ts';
import type { SFTPTransfer } from '#session/sftp-transfer.ts';
import { shownName } from '#sftp/entries/remote-names.ts';
import { showMessage } from '#ui/alerts/show-message.ts';
import { toast } from '#ui/controls/toast.tsx';
import { browserToSaveIn, notifySFTPDownloads, saveInBrowser } from './download-store.ts';

/** By session, what loads the folder on the screen anew. */
const shownFolders = new Map<string, () => void>();
/** The host doesn't know yet that the user does. */
const telling = new Set<string>();
let openAlert: Pick<SFTPTransfer, 'error'> | null = null;

/** For a screen with the files of a session. */
export function followArrivals(sessionId: string, refresh: () => void): Unlisten {
  shownFolders.set(sessionId, refresh);
  return () => shownFolders.delete(sessionId);
}

/** Says how transfers have ended of which nobody has heard yet, and brings downloads to this device. */
export function tellEnds(): void {
  for (const row of Map.groupBy(sshSessionManager.getTransfersSnapshot(), ({ row }) => row).values()) {
    const isOver = row.every(({ status, error }) => status === 'completed' || error !== null);
    const news = row.filter(({ id, isTold }) => !isTold && !telling.has(id));
    if (isOver && news.some(isForThisDevice)) void tell(news).catch(reportError);
  }
}

/** A phone comes back for what it wanted. */
const isForThisDevice = ({ status, browser }: SFTPTransfer): boolean =>
  status !== 'completed' || browser === undefined || browser === browserToSaveIn().browser;

async function tell(news: readonly SFTPTransfer[]): Promise<void> {
  const ids = news.map(({ id }) => id);
  for (const id of ids) telling.add(id);
  try {
    const arrived = news.filter(({ status }) => status === 'completed');
    const missing = news.filter(({ status }) => status !== 'completed');
    const isUpload = news[0]?.direction === 'upload';
    if (isUpload && arrived.length > 0) shownFolders.get(news[0]?.sessionId ?? '')?.();
    if (missing.length > 0) await tellFailure(missing);
    else if (isUpload)
      toast.success(i18n.t('sftp:screen.uploadComplete'), {
        description: i18n.t('sftp:screen.uploadedFiles', { count: arrived.length }),
      });
    else for (const download of arrived) await handOver(download);
    await sshSessionManager.tellEnds(ids);
  } finally {
    for (const id of ids) telling.delete(id);
  }
}

async function handOver({ name, browser }: SFTPTransfer): Promise<void> {
  notifySFTPDownloads();
  const { distantMachine: machine } = platform();
  if (browser !== undefined) await saveInBrowser(name);
  toast.success(i18n.t('sftp:screen.downloadComplete'), {
    description:
      browser !== undefined && machine
        ? i18n.t('sftp:screen.downloadedToBoth', { name, machine })
        : i18n.t('sftp:screen.downloadedToAndroid', { name }),
  });
}

/** All of one row, and so for one reason. Elsewhere in the app, it must not stand in the way. */
async function tellFailure(missing: readonly SFTPTransfer[]): Promise<void> {
  const { sessionId = '', direction = 'upload', error = null } = missing[0] ?? {};
  const title = i18n.t(`sftp:screen.${direction}Failed`);
  // The names come first: a notice shows only the beginning.
  const message = [nameSome(missing), error].join('\n');
  // A lost connection ends all transfers at once: one alert says so, and the list of transfers names them.
  if (openAlert?.error === error) return;
  if (openAlert || !shownFolders.has(sessionId))
    return toast.error(title, { description: message, duration: 8000 });
  openAlert = { error };
  await showMessage(title, message);
  openAlert = null;
}

/** What follows must not stand below hundreds of names. */
const mostNames = 5;

export function nameSome(files: readonly { name: string }[]): string {
  const names = files.slice(0, mostNames).map(({ name }) => shownName(name));
  if (files.length > mostNames) names.push(i18n.t('sftp:transfer.more', { count: files.length - mostNames }));
  return names.join(', ');
}
