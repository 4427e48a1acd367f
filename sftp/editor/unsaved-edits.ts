import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { NotesOfKind } from '#core/page-notes.ts';

export interface UnsavedEdit {
  entry: SFTPEntry;
  /** Where its links led when it was opened. */
  path: string;
  /** What the server had, in base64. */
  known: string;
  text: string;
}

// By session. What the server had travels once, however much is typed.
const files = new NotesOfKind<Omit<UnsavedEdit, 'text'>>('edited-files');
const texts = new NotesOfKind<Pick<UnsavedEdit, 'text'>>('unsaved-edits');

/** For the next page: phones drop one in the background without asking. */
export function keepUnsavedEdit(sessionId: string, { text, ...file }: UnsavedEdit): void {
  files.write(sessionId, file);
  texts.write(sessionId, { text });
}

export function forgetUnsavedEdit(sessionId: string): void {
  texts.forget(sessionId);
  files.forget(sessionId);
}

export async function findUnsavedEdit(sessionId: string): Promise<UnsavedEdit | null> {
  const [file, edit] = await Promise.all([files.read(sessionId), texts.read(sessionId)]);
  return file && edit && { ...file, ...edit };
}
