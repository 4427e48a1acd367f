import { platform } from './platform.ts';

/** Of a file that the user has picked: in a folder of its own, which goes with it. */
export const placeForCopy = (name: string): string =>
  platform().files.cacheDirectory.replace(
    /\/?$/,
    `/picked/${crypto.randomUUID()}/${encodeURIComponent(name)}`,
  );
