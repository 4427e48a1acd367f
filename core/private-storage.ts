import type { VelmoraFilesModule } from '#contract/velmora-files.ts';
import { platform } from '#platform/platform.ts';

export function velmoraFiles(): VelmoraFilesModule {
  const files = platform().modules.find('VelmoraFiles');
  if (!files) throw new Error('The native files module is unavailable.');
  return files;
}

/** The URI of a folder for files that only the app reads. It need not exist: writing a file makes it. */
export const getPrivateStorageDirectory = (name: 'terminal-fonts' | 'asset-logos'): string =>
  `${velmoraFiles().getPrivateDirectory()}/${name}`;
