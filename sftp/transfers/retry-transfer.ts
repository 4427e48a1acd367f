import type { PickedFile } from '#contract/platform/files.ts';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { type SFTPTransfer, withThoseBehind } from '#session/sftp-transfer.ts';
import { remoteParent, shownName } from '#sftp/entries/remote-names.ts';
import { confirmAction } from '#ui/alerts/confirm-action.ts';
import { browserToSaveIn } from './download-store.ts';
import { pickedFiles } from './picked-files.ts';
import { nameSome } from './tell-ends.ts';
import { settleNames } from './upload-files.ts';

/** Takes those along that waited behind it. Over this session, which is connected. */
export async function retryTransfer(sessionId: string, transfer: SFTPTransfer): Promise<void> {
  const { id, direction, remotePath } = transfer;
  if (direction === 'download')
    return sshSessionManager.retryTransfers(sessionId, [{ id, ...browserToSaveIn() }]);
  const wanted = withThoseBehind(sshSessionManager.getTransfersSnapshot(), transfer);
  const unread = wanted.filter(({ localPath }) => !localPath);
  const files = unread.length > 0 ? await pickAgain(unread) : new Map<string, PickedFile>();
  if (files.size === 0 && unread.length > 0) return;
  const uploads = wanted.filter((each) => each.localPath || files.has(each.id));
  const settled = await settleNames(sessionId, remoteParent(remotePath), uploads);
  if (!settled) return;
  for (const each of files) pickedFiles.set(...each);
  await sshSessionManager.retryTransfers(
    sessionId,
    settled.map(({ id, replaces }) => ({ id, replaces })),
  );
}

/** The app has no copy of these. Those that the user doesn't pick are missing in the answer. */
async function pickAgain(unread: readonly SFTPTransfer[]): Promise<Map<string, PickedFile>> {
  const found = new Map<string, PickedFile>();
  const isReady = await confirmAction({
    title: i18n.t('sftp:transfer.chooseAgain'),
    message: nameSome(unread),
    confirmLabel: i18n.t('sftp:transfer.choose'),
    isDestructive: false,
  });
  const left = new Set(isReady ? await platform().pickers.pickFiles() : []);
  // Some phones name a file anew each time.
  for (const fits of [hasSameName, hasSameSize])
    for (const transfer of unread) {
      const file = !found.has(transfer.id) && [...left].find((each) => fits(each, transfer));
      if (file && left.delete(file)) found.set(transfer.id, file);
    }
  const [first] = unread;
  const [other] = left;
  if (!first || !other || found.has(first.id)) return found;
  const names = { picked: shownName(other.name), name: shownName(first.name) };
  const isMeant = await confirmAction({
    title: i18n.t('sftp:transfer.otherFile'),
    message: i18n.t('sftp:transfer.otherFileDescription', names),
    confirmLabel: i18n.t('sftp:transfer.upload'),
    isDestructive: false,
  });
  return isMeant ? found.set(first.id, other) : found;
}

const hasSameName = (file: PickedFile, { name }: SFTPTransfer) => file.name === name;
const hasSameSize = ({ size }: PickedFile, { total }: SFTPTransfer) => size === total;
