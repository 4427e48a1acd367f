import { failureWords } from '#contract/failure.ts';
import type { SyncRemoteMark, SyncTransportCalls } from '#contract/ssh/sync.ts';
import type { SyncEnvelope } from '#contract/ssh/sync-data.ts';
import { readObjectKey } from './object-key.ts';
import type { PlaceMeans } from './places/open-place.ts';
import { createOpenPlaces } from './places/open-places.ts';
import { dataFile, type Place } from './places/place.ts';

/** Uploads that compare with nothing lose a race only to others that keep on writing. */
const mostRaces = 10;

export function createTransportCalls(means: PlaceMeans): SyncTransportCalls & { closePlaces(): void } {
  const places = createOpenPlaces(means);
  const { serverKeys } = means;

  return {
    testSyncProvider: (config) => places.tryOut(config, async (place) => void (await place.read(dataFile))),
    downloadSyncProviderEnvelope: (config) =>
      places.tryOut(config, async (place) => {
        const file = await place.read(dataFile);
        return file && file !== 'unchanged' ? String(file.content) : 'null';
      }),
    async uploadSyncProviderEnvelope(config, envelope) {
      await places.use(config, (place) => overwrite(place, Buffer.from(envelope)));
    },
    readSyncRemote: (config, previousText) =>
      places.use(config, async (place) => {
        const previous: SyncRemoteMark | null = JSON.parse(previousText);
        const file = await place.read(dataFile, previous?.mark);
        if (file === 'unchanged') return JSON.stringify(file);
        const envelope = file && readEnvelope(file.content);
        return JSON.stringify({ envelope, mark: file?.mark ?? null, fullCheckedAt: Date.now() });
      }),
    uploadSyncRemote: (config, envelope, baselineText) =>
      places.use(config, async (place) => {
        const baseline: SyncRemoteMark | null = JSON.parse(baselineText);
        const content = Buffer.from(envelope);
        const mark = baseline
          ? await place.replaceData(content, baseline.mark)
          : await overwrite(place, content);
        return JSON.stringify(mark && { mark, fullCheckedAt: Date.now() });
      }),
    readSyncProviderObject: (config, key) =>
      places.use(config, async (place) => {
        const file = await place.read(readObjectKey(key));
        const found = file && file !== 'unchanged';
        return JSON.stringify(
          found ? { exists: true, contentBase64: file.content.toString('base64') } : { exists: false },
        );
      }),
    writeSyncProviderObject: (config, key, content) =>
      places.use(config, (place) => place.write(readObjectKey(key), Buffer.from(content, 'base64'))),
    acceptSyncServerKey: serverKeys.remember,
    forgetSyncServerKey: serverKeys.forget,
    closePlaces: places.closeAll,
  };
}

async function overwrite(place: Place, content: Buffer): Promise<string | null> {
  for (let races = 1; ; races++) {
    const old = await place.read(dataFile);
    try {
      return await place.replaceData(content, old && old !== 'unchanged' ? old.mark : null);
    } catch (error) {
      if ((error as Error).message !== failureWords.syncConflict || races === mostRaces) throw error;
    }
  }
}

/** The parser's own message would quote what it has read. */
function readEnvelope(content: Buffer): SyncEnvelope {
  try {
    const envelope: SyncEnvelope | null = JSON.parse(String(content));
    // `null` would stand for an empty place.
    if (envelope) return envelope;
  } catch {}
  throw new Error(failureWords.syncDataDamaged);
}
