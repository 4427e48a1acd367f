import type { FolderService } from '#contract/host-services.ts';
import { longName } from './sample-texts.ts';

/** Every folder holds the same ones. */
export const sampleFolders: FolderService = {
  async list(uri) {
    const path = new URL(uri ?? 'file:///home/ada').pathname;
    return {
      uri: `file://${path}`,
      name: path.split('/').at(-1) || '/',
      path,
      parentUri: path === '/' ? null : `file://${path.slice(0, path.lastIndexOf('/')) || '/'}`,
      folders: ['Documents', 'Downloads', longName].map((name) => ({ name, uri: `file://${path}/${name}` })),
    };
  },
  create: async (parentUri, name) => ({ uri: `${parentUri}/${name}`, name }),
  grant: async () => {},
};
