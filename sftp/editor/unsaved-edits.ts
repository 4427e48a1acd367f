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

/** By session. */
const notes = new NotesOfKind<UnsavedEdit>('unsaved-edits');

/** For the next page: phones drop one in the background without asking. */
export const keepUnsavedEdit = (sessionId: string, edit: UnsavedEdit): void => notes.write(sessionId, edit);

export const forgetUnsavedEdit = (sessionId: string): void => notes.forget(sessionId);

export const findUnsavedEdit = (sessionId: string): Promise<UnsavedEdit | null> => notes.read(sessionId);
