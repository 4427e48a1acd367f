import { platform } from '#platform/platform.ts';

/** The URI of a folder for files that only the app reads. It need not exist: writing a file makes it. */
export function getPrivateStorageDirectory(name: 'terminal-fonts' | 'asset-logos'): string {
  const files = platform().modules.find('VelmoraFiles');
  if (!files) throw new Error('The native files module is unavailable.');
  return `${files.getPrivateDirectory()}/${name}`;
}
