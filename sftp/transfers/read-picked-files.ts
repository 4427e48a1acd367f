import type { PickedFile } from '#contract/platform/files.ts';
import { translateError } from '#core/errors/translate-error.ts';
import { platform } from '#platform/platform.ts';
import { sshSessionManager } from '#session/sessions.ts';
import type { Upload } from '#session/sftp-transfer.ts';
import { askBeforeLeaving } from '#ui/navigation/ask-before-leaving.ts';

export interface PickedUpload {
  file: PickedFile;
  upload: Upload & Required<Pick<Upload, 'unread'>>;
}

/** In bytes, and how many are under way: the line to the host never waits for the next one. */
const pieceSize = 1_048_576;
const piecesAtOnce = 4;

/** Copies files to the host, in their order, whatever the page shows meanwhile. How far it is stands in the list of transfers. */
export async function readPickedFiles(picked: readonly PickedUpload[]): Promise<void> {
  const stopAsking = askBeforeLeaving();
  const unwanted = new Set<PickedUpload>();
  const pieces = piecesOf(picked, unwanted);
  const copied = new Map<PickedUpload, number>();
  const copyOn = async () => {
    for (let next = pieces.next(); !next.done; next = pieces.next()) {
      const { each, start } = next.value;
      const { file, upload } = each;
      try {
        const piece = await file.read(start, Math.min(start + pieceSize, file.size));
        await platform().files.writePiece(upload.localPath, start, piece);
        const bytes = (copied.get(each) ?? 0) + piece.length;
        copied.set(each, bytes);
        if (!(await sshSessionManager.tellRead(upload.unread.id, bytes))) unwanted.add(each);
      } catch (error) {
        unwanted.add(each);
        sshSessionManager.failReading(upload.unread.id, translateError(error)).catch(() => {});
      }
    }
  };
  await Promise.all(Array.from({ length: piecesAtOnce }, copyOn));
  stopAsking();
}

function* piecesOf(picked: readonly PickedUpload[], unwanted: ReadonlySet<PickedUpload>) {
  for (const each of picked) {
    // An empty file is one piece, too.
    for (let start = 0; start === 0 || start < each.file.size; start += pieceSize) {
      if (unwanted.has(each)) break;
      yield { each, start };
    }
  }
}
