import { readableFileSize, type SFTPEntry } from '#contract/ssh/sftp.ts';
import { AppError } from '#core/errors/app-error.ts';
import { classifyError } from '#core/errors/classify-error.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { sshSessionManager } from '#session/session-manager.ts';
import { connectedAgain } from '#sftp/connected-again.ts';
import { formatFileSize } from '#sftp/entries/format-file-size.ts';
import { decodeText, encodeText } from './text-content.ts';

/** A text file on a server, from its opening to the last save. */
export interface RemoteTextFile {
  readonly entry: SFTPEntry;
  /** As it was read, without a byte-order mark. */
  readonly text: string;
  /** False: the user has kept what somebody else has written meanwhile. */
  save(text: string, askToReplace: () => Promise<boolean>): Promise<boolean>;
}

/** How long a broken connection may take to come back, to tell what became of a save. Milliseconds. */
const patience = 20_000;
const timeBetweenTries = 2000;

export async function openRemoteTextFile(sessionId: string, entry: SFTPEntry): Promise<RemoteTextFile> {
  const { path } = entry;
  /** What the server had when we last looked. */
  let known = await sshSessionManager.readSFTPFile(sessionId, path);
  const { text, hasByteOrderMark } = decodeText(known);

  /** Null when the file is gone. */
  async function readNow(): Promise<string | null> {
    try {
      return await sshSessionManager.readSFTPFile(sessionId, path);
    } catch (error) {
      if (classifyError(error) === 'errors:files.notFound') return null;
      throw error;
    }
  }

  /** The answer to a save may have been lost with the connection: then only the server knows. */
  async function findOut(): Promise<string | null | undefined> {
    for (const end = Date.now() + patience; Date.now() < end && sshSessionManager.getSession(sessionId); ) {
      try {
        await connectedAgain(sessionId);
        return await readNow();
      } catch {
        await new Promise((resolve) => setTimeout(resolve, timeBetweenTries));
      }
    }
    return undefined;
  }

  return {
    entry,
    text,
    async save(changed, askToReplace) {
      const { base64, size } = encodeText({ text: changed, hasByteOrderMark });
      if (size > readableFileSize)
        throw new AppError('sftp:screen.writeLimit', { size: formatFileSize(readableFileSize) });
      await connectedAgain(sessionId);
      const found = await readNow();
      if (found !== base64) {
        if (found !== known && !(await askToReplace())) return false;
        try {
          await sshSessionManager.writeSFTPFile(sessionId, path, base64);
        } catch (error) {
          const left = await findOut();
          if (left !== base64) throw notSaved(left === found ? 'notSaved' : 'unknownSave', error);
        }
      }
      known = base64;
      return true;
    },
  };
}

const notSaved = (state: 'notSaved' | 'unknownSave', reason: unknown): AppError =>
  AppError.fromMessage(`${i18n.t(`sftp:editor.${state}`)}\n${translateError(reason)}`);
