import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import type { SFTPFavoriteScope } from '#core/hosts/sftp-favorite-records.ts';
import { NotesOfKind } from '#core/page-notes.ts';
import { sshSessionManager } from '#session/sessions.ts';

export interface UnsavedEdit {
  entry: SFTPEntry;
  /** Where its links led when it was opened. */
  path: string;
  /** What the server had, in base64. */
  known: string;
  /** Milliseconds since 1970. */
  since: number;
  text: string;
}

interface EditedFile extends Omit<UnsavedEdit, 'text'> {
  /** Whose file it is: the next session to the same server goes on, also while one of a closed window still lives. */
  place: SFTPFavoriteScope | undefined;
}

// By session. What the server had travels once, however much is typed.
const files = new NotesOfKind<EditedFile>('edited-files');
const texts = new NotesOfKind<Pick<UnsavedEdit, 'text'>>('unsaved-edits');

/** For the next page: phones drop one in the background without asking. */
export function keepUnsavedEdit(sessionId: string, { text, ...file }: UnsavedEdit): void {
  files.write(sessionId, { ...file, place: sshSessionManager.getSFTPFavoriteScope(sessionId) });
  texts.write(sessionId, { text });
}

export function forgetUnsavedEdit(sessionId: string): void {
  texts.forget(sessionId);
  files.forget(sessionId);
}

export async function findUnsavedEdit(sessionId: string): Promise<UnsavedEdit | null> {
  const place = sshSessionManager.getSFTPFavoriteScope(sessionId);
  const left = await files.readAll();
  const [id, file] =
    left.find(([id]) => id === sessionId) ?? left.find(([, file]) => place && file.place === place) ?? [];
  const edit = id && (await texts.read(id));
  if (!file || !edit) return null;
  const found = { ...file, ...edit };
  if (id !== sessionId) {
    keepUnsavedEdit(sessionId, found);
    forgetUnsavedEdit(id);
  }
  return found;
}
