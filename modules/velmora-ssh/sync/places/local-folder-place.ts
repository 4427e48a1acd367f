import { readEnvelope } from '#modules/velmora-ssh/sync/envelope-text.ts';
import { openDiskFolder } from './disk-folder.ts';
import { createFolderPlace } from './folder-place.ts';
import { dataFile, type Place } from './place.ts';

const metaFile = 'sync.meta.json';

/** Early clients keep all but the sealed text in a file of its own, and some read it from there. */
export function createLocalFolderPlace(find: () => Promise<string>): Place {
  const place = createFolderPlace(openDiskFolder(find));

  async function complete(content: Buffer): Promise<Buffer> {
    const envelope = await readEnvelope(content).catch(() => null);
    if (!envelope || Number(envelope.version) > 0) return content;
    const file = await place.read(metaFile);
    const meta = file && file !== 'unchanged' ? await readEnvelope(file.content).catch(() => null) : null;
    return meta ? Buffer.from(JSON.stringify({ ...meta, data: envelope.data })) : content;
  }

  async function writeMeta(content: Buffer): Promise<void> {
    const { data, ...meta } = await readEnvelope(content);
    await place.write(metaFile, Buffer.from(JSON.stringify(meta)));
  }

  return {
    ...place,
    async read(name, knownMark) {
      const file = await place.read(name, knownMark);
      if (name !== dataFile || !file || file === 'unchanged') return file;
      return { ...file, content: await complete(file.content) };
    },
    async replaceData(content, expectedMark) {
      const mark = await place.replaceData(content, expectedMark);
      // The data file alone tells everything, too.
      await writeMeta(content).catch(() => {});
      return mark;
    },
  };
}
