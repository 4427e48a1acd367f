import { parseForeignJSON } from '#contract/foreign-json.ts';
import { openDiskFolder } from './disk-folder.ts';
import { createFolderPlace } from './folder-place.ts';
import { dataFile, type Place } from './place.ts';

const metaFile = 'sync.meta.json';
const mostFields = 1000;

/** Early clients keep all but the sealed text in a file of its own, and some read it from there. */
export function createLocalFolderPlace(find: () => Promise<string>): Place {
  const place = createFolderPlace(openDiskFolder(find));

  async function complete(content: Buffer): Promise<Buffer> {
    const envelope = readRecord(content);
    if (!envelope || Number(envelope.version) > 0) return content;
    const file = await place.read(metaFile);
    const meta = file && file !== 'unchanged' ? readRecord(file.content) : null;
    return meta ? Buffer.from(JSON.stringify({ ...meta, data: envelope.data })) : content;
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
      const { data, ...meta } = readRecord(content) ?? {};
      // The data file alone tells everything, too.
      await place.write(metaFile, Buffer.from(JSON.stringify(meta))).catch(() => {});
      return mark;
    },
  };
}

function readRecord(content: Buffer): Record<string, unknown> | null {
  try {
    const value = parseForeignJSON(String(content), mostFields);
    const isRecord = typeof value === 'object' && !Array.isArray(value);
    return isRecord ? (value as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
}
