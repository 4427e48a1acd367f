// How stores use the database: what can run inside a transaction takes its handle as first argument and is named
// `xInternal` when there is also an `x` that screens call. `x` opens the database to read, and is a `localDataMutation`
// when it writes.

import type { Database } from '#contract/platform/database.ts';
import { libraryDatabase } from '#platform/library-database.ts';
import { databaseName } from './database-name.ts';
import { initializeDatabase } from './initialize-database.ts';

let opening: Promise<Database> | null = null;

/** Opened and brought up to date once, at the first use. After a failure the next call tries again. */
export function openVelmoraDatabase(): Promise<Database> {
  opening ??= open().catch((error) => {
    opening = null;
    throw error;
  });
  return opening;
}

async function open(): Promise<Database> {
  const database = await libraryDatabase().open(databaseName);
  await initializeDatabase(database);
  return database;
}
