import type { Files, Pickers } from '#contract/platform/files.ts';
import { AppError } from '#core/errors/app-error.ts';

const largestKeyFile = 1024 * 1024;

export interface PickedPrivateKey {
  /** As it stands in the file. */
  text: string;
  /** The file's name without the ending of a key file; may be empty. */
  name: string;
}

/** Null: the user cancelled. The picker's copy of the key never stays behind. */
export async function pickPrivateKey(
  pickers: Pick<Pickers, 'pickDocuments'>,
  files: Pick<Files, 'readText' | 'delete'>,
): Promise<PickedPrivateKey | null> {
  const [file] = (await pickers.pickDocuments({ types: ['*/*'], multiple: false })) ?? [];
  if (!file) return null;
  try {
    return await readPrivateKey(file, () => files.readText(file.uri));
  } finally {
    await files.delete(file.uri);
  }
}

export async function readPrivateKey(
  { name, size }: { name: string; size: number },
  read: () => Promise<string>,
): Promise<PickedPrivateKey> {
  if (size > largestKeyFile) throw new AppError('credentials:errors.fileTooLarge');
  const text = await read();
  if (!text.trim()) throw new AppError('credentials:errors.emptyFile');
  return { text, name: name.replace(/\.(key|pem|ppk|txt)$/i, '').trim() };
}
