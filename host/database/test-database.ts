import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Database } from '#contract/platform/database.ts';
import type { Platform } from '#contract/platform.ts';
import { buildSettings } from '#host/build-settings.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import type { HostCore } from '#host/host-core.ts';
import { createPageNotes } from '#host/page-notes.ts';
import { createDatabaseLayer } from '#platform/database-layer.ts';
import { installPlatform } from '#platform/platform.ts';
import { type OpenedDatabaseService, openDatabaseService } from './database-service.ts';

export interface TestDatabase extends OpenedDatabaseService {
  folder: string;
  open(): Promise<Database>;
  remove(): Promise<void>;
}

/** The real service on a folder of its own, installed for the stores. Their key stays out of the tester's keyring. */
export async function startTestDatabase(
  folder = mkdtempSync(join(tmpdir(), 'velmora-database-')),
  modules: Partial<Platform> = {},
): Promise<TestDatabase> {
  process.env.VELMORA_KEYRING = '0';
  const opened = await openDatabaseService({ dataFolder: folder });
  const layer = createDatabaseLayer(connectDirectly({ services: { database: opened.service } } as HostCore));
  installPlatform({
    build: buildSettings,
    database: layer,
    sealing: opened.sealing,
    pageNotes: createPageNotes(),
    ...modules,
  } as Platform);
  return {
    ...opened,
    folder,
    open: () => layer.open('velmora-v1.db'),
    async remove() {
      await opened.close();
      rmSync(folder, { recursive: true });
    },
  };
}
