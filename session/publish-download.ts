import { velmoraFiles } from '#core/private-storage.ts';
import { platform } from '#platform/platform.ts';

/** Moves a complete file to where the user finds it. Gives the name that it has got there. */
export async function publishDownload(fileUri: string, name: string): Promise<string> {
  const published = await velmoraFiles().publishDownload(fileUri, name);
  // Where it was copied, the first one is left.
  await platform()
    .files.delete(fileUri)
    .catch(() => {});
  return published;
}

/** What a download that was given up has left. */
export const discardDownload = (fileUri: string): void =>
  void platform()
    .files.delete(fileUri)
    .catch(() => {});
