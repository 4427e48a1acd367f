import type { PickedDocument, Pickers } from '#contract/platform/files.ts';
import { platform } from '#platform/platform.ts';

/** Large files go to the host piece by piece. */
const pieceSize = 4_194_304;

/** The browser's own file chooser; the host gets a copy of each file. */
export const pickDocuments: Pickers['pickDocuments'] = async (options) => {
  const files = await chooseFiles(options);
  return files && Promise.all(files.map(copyIntoCache));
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

async function copyIntoCache(file: File): Promise<PickedDocument> {
  const { files } = platform();
  const folder = files.cacheDirectory.replace(/\/?$/, `/picked/${crypto.randomUUID()}/`);
  const uri = folder + encodeURIComponent(file.name);
  await files.writeBytes(uri, new Uint8Array());
  for (let start = 0; start < file.size; start += pieceSize) {
    const piece = await file.slice(start, start + pieceSize).arrayBuffer();
    await files.appendBytes(uri, new Uint8Array(piece));
  }
  return { uri, name: file.name, size: file.size };
}
