import { platform } from '#platform/platform.ts';
import { databaseName } from './database-name.ts';
import { initializeDatabase } from './initialize-database.ts';

let preparing: Promise<void> | null = null;

/**
 * Brings the library up to date, once for host and page: a step of it that ran beside itself would take the secrets that
 * the other one has just sealed for lost. After a failure the next call tries again.
 */
export function prepareDatabase(): Promise<void> {
  preparing ??= prepare().catch((error) => {
    preparing = null;
    throw error;
  });
  return preparing;
}

async function prepare(): Promise<void> {
  await initializeDatabase(await platform().database.open(databaseName));
}
