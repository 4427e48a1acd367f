import type { SealedText } from '#contract/platform/database.ts';
import type { SFTPEntry } from '#contract/ssh/sftp.ts';
import { NotesOfKind } from '#core/page-notes.ts';
import { platform } from '#platform/platform.ts';

export interface UnsavedEdit {
  entry: SFTPEntry;
  /** What the server had, in base64. */
  known: string;
  text: string;
}

/** By session. Such a text may hold secrets, so only the host can read the note. */
const notes = new NotesOfKind<{ sealed: SealedText }>('unsaved-edits');

/** For the next page: phones drop one in the background without asking. */
export async function keepUnsavedEdit(sessionId: string, edit: UnsavedEdit): Promise<void> {
  notes.write(sessionId, { sealed: await platform().sealing.seal(JSON.stringify(edit)) });
}

export const forgetUnsavedEdit = (sessionId: string): void => notes.forget(sessionId);

export async function findUnsavedEdit(sessionId: string): Promise<UnsavedEdit | null> {
  const [, note] = (await notes.read()).find(([id]) => id === sessionId) ?? [];
  return note ? JSON.parse(await platform().sealing.open(note.sealed)) : null;
}
