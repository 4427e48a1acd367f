import type { FileFacts } from '#contract/platform/files.ts';
import { safeLocalName } from '#contract/safe-local-name.ts';
import { isPublishedUri } from '#contract/velmora-files.ts';
import { velmoraFiles } from '#core/private-storage.ts';
import { createSignal } from '#core/signal.ts';
import { readPageMark } from '#platform/page/page-meta.ts';
import { platform } from '#platform/platform.ts';
import type { SFTPTransfer } from '#session/sftp-transfer.ts';
import { freeName } from '#sftp/entries/remote-names.ts';

/** A download under way. It gets its place among the user's files when it is complete. */
export interface PendingSFTPDownload {
  readonly displayName: string;
  readonly temporaryUri: string;
}

/** In the shared folder, or one that the app still keeps to itself. */
export type DownloadedFile = Pick<FileFacts, 'name' | 'uri' | 'size' | 'mimeType' | 'modificationTime'>;

const partEnding = '.part';
const downloadsChanged = createSignal();
let lastPreparation: Promise<unknown> = Promise.resolve();

/** Hears of each file that has come or gone. */
export const subscribeSFTPDownloads = downloadsChanged.listen;
export const notifySFTPDownloads = downloadsChanged.emit;

/** Takes a free name. One after the other, so that two downloads never take the same. */
export function prepareSFTPDownload(name: string): Promise<PendingSFTPDownload> {
  const preparation = lastPreparation.then(async () => {
    const taken = new Set((await platform().files.list(downloadDirectory())).map((file) => file.name));
    const displayName = freeName(
      safeLocalName(name),
      (each) => taken.has(each) || taken.has(temporaryName(each)),
    );
    const temporaryUri = `${downloadDirectory()}/${encodeURIComponent(temporaryName(displayName))}`;
    await platform().files.writeBytes(temporaryUri, new Uint8Array());
    return { displayName, temporaryUri };
  });
  lastPreparation = preparation.catch(() => {});
  return preparation;
}

/** Newest first. */
export async function listDownloadedFiles(): Promise<DownloadedFile[]> {
  const [own, published] = await Promise.all([listPrivateFiles(), velmoraFiles().listDownloads()]);
  return [...own, ...published].sort(
    (one, other) => other.modificationTime - one.modificationTime || one.name.localeCompare(other.name),
  );
}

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

export async function openDownloadedFile(uri: string): Promise<void> {
  if (isPublishedUri(uri)) return velmoraFiles().openFile(uri);
  const file = await requirePrivateFile(uri);
  await velmoraFiles().openFile(file.uri, file.mimeType || undefined);
}

export async function shareDownloadedFile(uri: string, title: string): Promise<void> {
  if (isPublishedUri(uri)) return velmoraFiles().shareDownload(uri, title);
  const file = await requirePrivateFile(uri);
  await platform().share.file(title, file.uri, file.mimeType);
}

export async function deleteDownloadedFile(uri: string): Promise<void> {
  if (isPublishedUri(uri)) await velmoraFiles().deleteDownload(uri);
  else await platform().files.delete((await requirePrivateFile(uri)).uri);
  downloadsChanged.emit();
}

const temporaryName = (displayName: string): string => `.${displayName}${partEnding}`;

const downloadDirectory = (): string => `${platform().files.documentDirectory.replace(/\/$/, '')}/Downloads`;

async function listPrivateFiles(): Promise<DownloadedFile[]> {
  const files = await platform().files.list(downloadDirectory());
  return files.filter(({ name, isDirectory }) => !isDirectory && !name.endsWith(partEnding));
}

/** Only what the list shows can be reached, whatever the address says. */
async function requirePrivateFile(uri: string): Promise<DownloadedFile> {
  const file = (await listPrivateFiles()).find((each) => each.uri === uri);
  if (!file) throw new Error('The downloaded file does not exist.');
  return file;
}
