import type { SFTPEntry } from '#contract/ssh/sftp.ts';

/** Bytes. */
export const textPreviewLimit = 1_048_576;
export const imagePreviewLimit = 8_388_608;

const textExtensions = new Set(
  (
    'bash c cc conf cpp css csv env go h hpp html ini java js json jsx kt kts log lua md php properties py rb rs ' +
    'sh sql swift toml ts tsx txt xml yaml yml zsh'
  ).split(' '),
);

const imageExtensions = new Set('avif bmp gif heic heif ico jpeg jpg png svg webp'.split(' '));

/** In lower case; empty without a dot. */
export const extensionOf = (name: string): string =>
  name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';

/** By its name, however large it is. */
export const isTextFile = ({ name, isDir }: SFTPEntry): boolean =>
  !isDir && (textExtensions.has(extensionOf(name)) || name.startsWith('.') || !name.includes('.'));

export const isImageFile = ({ name, isDir }: SFTPEntry): boolean =>
  !isDir && imageExtensions.has(extensionOf(name));

export const isTextPreviewable = (entry: SFTPEntry): boolean =>
  isTextFile(entry) && entry.size <= textPreviewLimit;

export const isImagePreviewable = (entry: SFTPEntry): boolean =>
  isImageFile(entry) && entry.size <= imagePreviewLimit;
