import { failureWords } from '#contract/failure.ts';
import type { PickedFile } from '#contract/platform/files.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { platform } from '#platform/platform.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { askBeforeLeaving } from '#ui/navigation/ask-before-leaving.ts';

/** In bytes, and how many are under way: the line to the host never waits for the next one. */
const pieceSize = 1_048_576;
const piecesAtOnce = 4;
/** Up to this size, in bytes, three more files go beside the one whose turn it is: what takes time is to wait for answers. */
const smallSize = 65_536;

/** What the user has picked for an upload, by its id, until it has arrived. */
export const pickedFiles = new Map<string, PickedFile>();
/** The places of copies that were begun. */
const begun = new Set<string>();
let isCopying = false;

/** To the host, as the list of transfers wants them, whatever the page shows. How far it is stands there. */
export async function copyPickedFiles(): Promise<void> {
  const list = sshSessionManager.getTransfersSnapshot;
  for (const { id, status } of list()) if (status === 'completed') pickedFiles.delete(id);
  const findNext = (most = Number.POSITIVE_INFINITY) => {
    const unread = list().filter((each) => each.status === 'reading' && pickedFiles.has(each.id));
    const waiting = unread.filter(({ localPath, total }) => !begun.has(localPath) && total <= most);
    // What was picked first goes first.
    return waiting.find(({ row }) => row === waiting.at(-1)?.row);
  };
  if (isCopying || !findNext()) return;
  isCopying = true;
  const stopAsking = askBeforeLeaving();
  const copyAll = async (most?: number) => {
    for (let next = findNext(most); next; next = findNext(most)) await copy(next.id, next.localPath);
  };
  await Promise.all([undefined, smallSize, smallSize, smallSize].map(copyAll));
  stopAsking();
  isCopying = false;
}

async function copy(id: string, localPath: string): Promise<void> {
  const file = pickedFiles.get(id);
  begun.add(localPath);
  if (!file) return;
  let [position, copied, isWanted] = [0, 0, true];
  const copyPieces = async () => {
    // An empty file is one piece, too.
    while (isWanted && (position === 0 || position < file.size)) {
      const start = position;
      position += pieceSize;
      const piece = await file.read(start, Math.min(start + pieceSize, file.size));
      await platform().files.writePiece(localPath, start, piece);
      copied += piece.length;
      // Small files needn't wait for the answer. Without one, the next host wants the file anew.
      const telling = sshSessionManager.tellRead(id, localPath, copied, file.size).catch(() => false);
      void telling.then((isStillWanted) => {
        isWanted &&= isStillWanted;
      });
    }
  };
  try {
    await Promise.all(Array.from({ length: piecesAtOnce }, copyPieces));
  } catch (error) {
    isWanted = false;
    // The next host, or this one once it is back, wants the file anew.
    if ((error as Error).message === failureWords.connectionClosed) return;
    pickedFiles.delete(id);
    await sshSessionManager.failReading(id, translateError(error)).catch(() => {});
  }
}
