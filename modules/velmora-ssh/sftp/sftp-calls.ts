import type { ReplacedFile, SFTPCalls, SFTPEvents } from '#contract/ssh/sftp.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Session, Sessions } from '#modules/velmora-ssh/session.ts';
import { createDownloadedParts } from './downloaded-parts.ts';
import { newContent, readContent } from './file-content.ts';
import { explained } from './file-failure.ts';
import { changeAttributes, inspectFile, requireSeenFolder } from './inspect-file.ts';
import { listDirectory } from './list-directory.ts';
import { createNotedDrafts } from './noted-drafts.ts';
import { removePath } from './remove-path.ts';
import { renamePath } from './rename-path.ts';
import { replaceFile } from './replace-file.ts';
import { createServerFiles, type ServerFiles } from './server-files.ts';
import { downloadFile, uploadFile } from './transfer-file.ts';
import { createTransfers } from './transfers.ts';

/**
 * `locate` gives the path of a local file that the app may use, and refuses any other. What has to outlive the app stands in
 * `folder`.
 */
export function createSFTPCalls(
  sessions: Sessions,
  events: EventChannels<SFTPEvents>,
  locate: (uri: string) => Promise<string>,
  folder: string,
): SFTPCalls {
  const files = new WeakMap<Session, ServerFiles>();
  const leftoversAt = createNotedDrafts(folder);
  const parts = createDownloadedParts();
  const transfers = createTransfers((progress) => events.emit('onSFTPTransferProgress', progress));

  function filesOf(sessionId: string): ServerFiles {
    const connection = sessions.findConnection(sessionId);
    const session = sessions.find(sessionId);
    const found =
      files.get(session) ?? createServerFiles(connection, session.encoding, leftoversAt(connection.hostId));
    files.set(session, found);
    return found;
  }
  const browse = async (sessionId: string) => filesOf(sessionId).browse();
  async function browseToChange(sessionId: string, ...paths: string[]) {
    const sftp = await browse(sessionId);
    await Promise.all(paths.map((path) => requireSeenFolder(sftp, path)));
    return sftp;
  }

  async function download(sessionId: string, transferId: string, path: string, uri: string) {
    const { transfer } = filesOf(sessionId);
    await transfers.run(sessions.find(sessionId), transferId, async (watch) => {
      const pair = { remotePath: fromHome(path), localPath: await locate(uri) };
      await downloadFile(await transfer(), pair, watch, parts.of(transferId));
    });
  }

  async function upload(
    sessionId: string,
    transferId: string,
    uri: string,
    path: string,
    replaces: ReplacedFile = 'any',
  ) {
    const { transfer, leftovers } = filesOf(sessionId);
    await transfers.run(sessions.find(sessionId), transferId, async (watch) => {
      const pair = { remotePath: fromHome(path), localPath: await locate(uri) };
      await uploadFile(await transfer(), pair, watch, leftovers, replaces);
    });
  }

  return {
    async listSFTPDirectory(sessionId, path) {
      return listDirectory(await browse(sessionId), fromHome(path));
    },
    async updateSFTPPermissions(sessionId, path, mode) {
      if (!/^[0-7]{3,4}$/.test(mode)) throw new Error('Permissions are three or four digits from 0 to 7.');
      await changeAttributes(await browse(sessionId), fromHome(path), { mode: Number.parseInt(mode, 8) });
    },
    async createSFTPDirectory(sessionId, path) {
      const sftp = await browseToChange(sessionId, path);
      await explained(sftp, fromHome(path), sftp.makeDirectory(fromHome(path)), { isNew: true });
    },
    async renameSFTPPath(sessionId, fromPath, toPath) {
      const [from, to] = [fromHome(fromPath), fromHome(toPath)];
      const sftp = await browseToChange(sessionId, from, to);
      await renamePath(sftp, from, to);
    },
    async removeSFTPPath(sessionId, path) {
      const sftp = await browseToChange(sessionId, path);
      await removePath(sftp, fromHome(path), filesOf(sessionId).leftovers);
    },
    async readSFTPFile(sessionId, path) {
      const { browse, read } = filesOf(sessionId);
      const sftp = await browse();
      const place = fromHome(path);
      const [version, content] = await Promise.all([inspectFile(sftp, place), readContent(sftp, place)]);
      read.set(place, version);
      return content.toString('base64');
    },
    async resolveSFTPPath(sessionId, path) {
      const sftp = await browse(sessionId);
      return explained(sftp, fromHome(path), sftp.realPath(fromHome(path)));
    },
    async writeSFTPFile(sessionId, path, contentBase64, modeOfNew, replacesAny = false) {
      const { browse, leftovers, read } = filesOf(sessionId);
      const sftp = await browse();
      const content = Buffer.from(contentBase64, 'base64');
      const place = fromHome(path);
      const { size = 0, modTime = 0 } = read.get(place) ?? {};
      const keepsAll = await replaceFile(sftp, place, leftovers, {
        ...newContent(sftp, content),
        // What the system makes up itself has no size, and another time at each look.
        replaces: replacesAny || !size ? 'any' : { size, modTime },
        ...(modeOfNew && { attributes: { mode: Number.parseInt(modeOfNew, 8) } }),
      });
      // What stood there when it was read has gone, by this very change.
      read.delete(place);
      return keepsAll;
    },

    downloadSFTPFileWithProgress: download,
    uploadSFTPFileWithProgress: upload,
    async cancelSFTPTransfer(transferId) {
      await parts.drop(transferId);
      return transfers.cancel(transferId);
    },
  };
}

/** Servers take a relative path from the home directory. */
const fromHome = (path: string): string => path.replace(/^~(?=\/|$)/, '.');
