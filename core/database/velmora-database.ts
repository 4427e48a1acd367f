// How stores use the database: what can run inside a transaction takes its handle as first argument and is named
// `xInternal` when there is also an `x` that screens call. `x` opens the database to read, and is a `localDataMutation`
// when it writes.

import type { Database, DatabaseLayer } from '#contract/platform/database.ts';
import { libraryDatabase } from '#platform/library-database.ts';
import { databaseName } from './database-name.ts';
import { initializeDatabase } from './initialize-database.ts';

let opened: { layer: DatabaseLayer; database: Promise<Database> } | null = null;

/** Opened and brought up to date once, at the first use. After a failure the next call tries again. */
export function openVelmoraDatabase(): Promise<Database> {
  const layer = libraryDatabase();
  // A test starts several hosts in one process.
  if (opened?.layer !== layer) {
    const database = open(layer);
    opened = { layer, database };
    database.catch(() => {
      if (opened?.database === database) opened = null;
    });
  }
  return opened.database;
}

async function open(layer: DatabaseLayer): Promise<Database> {
  const database = await layer.open(databaseName);
  await initializeDatabase(database);
  return database;
}
