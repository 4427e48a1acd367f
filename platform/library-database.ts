import type { DatabaseLayer } from '#contract/platform/database.ts';

let installed: DatabaseLayer | null = null;

/** Called by the host's core, and by tests of single stores. */
export function installDatabase(database: DatabaseLayer): void {
  installed = database;
}

/** Where the stores keep their records, in the host alone. */
export function libraryDatabase(): DatabaseLayer {
  if (!installed) throw new Error('There is no database in this process.');
  return installed;
}
