import { failureWords } from '#contract/failure.ts';
import type { PickedFile } from '#contract/platform/files.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { platform } from '#platform/platform.ts';
import { sshSessionManager } from '#session/sessions.ts';
import { askBeforeLeaving } from '#ui/navigation/ask-before-leaving.ts';

/** In bytes, and how many are under way: the line to the host never waits for the next one. */
const pieceSize = 1_048_576;
const piecesAtOnce = 4;

/** What the user has picked for an upload, by its id, until it has arrived. */
const held = new Map<string, PickedFile>();
/** The places of copies that were begun. */
const begun = new Set<string>();
let isCopying = false;

export function holdPickedFile(id: string, file: PickedFile): void {
  held.set(id, file);
}

/** The host begins with this page. */
export const beginReading = (): Promise<void> => sshSessionManager.beginReading([...held.keys()]);

/** Copies to the host what the list of transfers wants, in its order. How far it is stands there. */
export async function copyPickedFiles(): Promise<void> {
  for (const { id, status } of sshSessionManager.getTransfersSnapshot())
    if (status === 'completed') held.delete(id);
  if (isCopying || !nextCopy()) return;
  isCopying = true;
  const stopAsking = askBeforeLeaving();
  const pieces = piecesToCopy();
  await Promise.all(Array.from({ length: piecesAtOnce }, () => copyPieces(pieces)));
  stopAsking();
  isCopying = false;
  // More may have been picked meanwhile.
  void copyPickedFiles();
}

interface Copy {
  id: string;
  file: PickedFile;
  localPath: string;
  /** Bytes. */
  copied: number;
  isWanted: boolean;
}

function nextCopy(): Copy | undefined {
  const wanted = sshSessionManager.getTransfersSnapshot().flatMap(({ id, row, status, localPath }) => {
    const file = held.get(id);
    return file && status === 'reading' && !begun.has(localPath) ? [{ id, row, file, localPath }] : [];
  });
  const next = wanted.find(({ row }) => row === wanted.at(-1)?.row);
  return next && { ...next, copied: 0, isWanted: true };
}

function* piecesToCopy() {
  for (let copy = nextCopy(); copy; copy = nextCopy()) {
    begun.add(copy.localPath);
    // An empty file is one piece, too.
    for (let start = 0; copy.isWanted && (start === 0 || start < copy.file.size); start += pieceSize)
      yield { copy, start };
  }
}

async function copyPieces(pieces: ReturnType<typeof piecesToCopy>): Promise<void> {
  for (const { copy, start } of pieces) {
    const { id, file, localPath } = copy;
    try {
      const piece = await file.read(start, Math.min(start + pieceSize, file.size));
      await platform().files.writePiece(localPath, start, piece);
      copy.copied += piece.length;
      copy.isWanted &&= await sshSessionManager.tellRead(id, copy.copied, file.size);
    } catch (error) {
      copy.isWanted = false;
      // The next host, or this one once it is back, wants the file anew.
      if ((error as Error).message === failureWords.connectionClosed) continue;
      held.delete(id);
      sshSessionManager.failReading(id, translateError(error)).catch(() => {});
    }
  }
}
