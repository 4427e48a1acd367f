import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Database } from '#contract/platform/database.ts';
import type { Platform } from '#contract/platform.ts';
import { buildSettings } from '#host/build-settings.ts';
import { createPageNotes } from '#host/page-notes.ts';
import { installDatabase } from '#platform/library-database.ts';
import { installPlatform } from '#platform/platform.ts';
import { type OpenedDatabaseLayer, openDatabaseLayer } from './database-layer.ts';

export interface TestDatabase extends OpenedDatabaseLayer {
  folder: string;
  open(): Promise<Database>;
  remove(): Promise<void>;
}

/** The real database in a folder of its own, installed for the stores. Their key stays out of the tester's keyring. */
export async function startTestDatabase(
  folder = mkdtempSync(join(tmpdir(), 'velmora-database-')),
  modules: Partial<Platform> = {},
): Promise<TestDatabase> {
  process.env.VELMORA_KEYRING = '0';
  const opened = await openDatabaseLayer({ dataFolder: folder });
  installDatabase(opened.layer);
  installPlatform({
    build: buildSettings,
    pageNotes: createPageNotes(opened.layer),
    ...modules,
  } as Platform);
  return {
    ...opened,
    folder,
    open: () => opened.layer.open('velmora-v1.db'),
    async remove() {
      await opened.close();
      rmSync(folder, { recursive: true });
    },
  };
}
