// How stores use the database: what can run inside a transaction takes its handle as first argument and is named
// `xInternal` when there is also an `x` that screens call. `x` opens the database to read, and is a `localDataMutation`
// when it writes.

import type { Database } from '#contract/platform/database.ts';
import { platform } from '#platform/platform.ts';
import { databaseName } from './database-name.ts';
import { prepareDatabase } from './prepare-database.host.ts';

let opening: Promise<Database> | null = null;

/** Opened once, at the first use. After a failure the next call tries again. */
export function openVelmoraDatabase(): Promise<Database> {
  opening ??= open().catch((error) => {
    opening = null;
    throw error;
  });
  return opening;
}

async function open(): Promise<Database> {
  await prepareDatabase();
  return platform().database.open(databaseName);
}
