import type { PickedDocument, Pickers } from '#contract/platform/files.ts';
import { platform } from '#platform/platform.ts';

/** Large files go to the host piece by piece. */
const pieceSize = 4_194_304;

/** The browser's own file chooser; the host gets a copy of each file. */
export const pickDocuments: Pickers['pickDocuments'] = async ({ onProgress, ...options }) => {
  const files = await chooseFiles(options);
  if (!files) return null;
  const total = files.reduce((sum, { size }) => sum + size, 0);
  let copied = 0;
  const onCopied = (bytes: number) => {
    copied += bytes;
    onProgress?.(copied / total);
  };
  onProgress?.(0);
  const copies = await Promise.allSettled(files.map((file) => copyIntoCache(file, onCopied)));
  const failed = copies.find((copy) => copy.status === 'rejected');
  if (!failed) return copies.flatMap((copy) => (copy.status === 'fulfilled' ? [copy.value] : []));
  const { files: cache } = platform();
  for (const copy of copies) if (copy.status === 'fulfilled') cache.delete(copy.value.uri).catch(() => {});
  throw failed.reason;
};

function chooseFiles({ types, multiple }: Parameters<Pickers['pickDocuments']>[0]): Promise<File[] | null> {
  const input = document.createElement('input');
  input.type = 'file';
  input.multiple = multiple;
  input.accept = types.includes('*/*') ? '' : types.join();
  return new Promise((resolve) => {
    input.onchange = () => resolve([...(input.files ?? [])]);
    input.oncancel = () => resolve(null);
    input.click();
  });
}

async function copyIntoCache(file: File, onCopied: (bytes: number) => void): Promise<PickedDocument> {
  const { files } = platform();
  const folder = files.cacheDirectory.replace(/\/?$/, `/picked/${crypto.randomUUID()}/`);
  const uri = folder + encodeURIComponent(file.name);
  await files.writeBytes(uri, new Uint8Array());
  try {
    for (let start = 0; start < file.size; start += pieceSize) {
      const piece = await file.slice(start, start + pieceSize).arrayBuffer();
      await files.appendBytes(uri, new Uint8Array(piece));
      onCopied(piece.byteLength);
    }
  } catch (error) {
    files.delete(folder).catch(() => {});
    throw error;
  }
  return { uri, name: file.name, size: file.size };
}
