import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { databaseName, databaseVersion } from '#core/database/database-name.ts';
import { failure } from './database/failure.ts';

/** What this version doesn't know would be lost with the first change, and by sync on all other devices. */
export function refuseLaterLibrary(folder: string): void {
  const file = join(folder, databaseName);
  if (!existsSync(file) || versionOf(file) <= databaseVersion) return;
  throw failure(
    'library_too_new',
    `A later version of Velmora has written ${file}. Update this one, or name another folder in VELMORA_DATA.`,
  );
}

function versionOf(file: string): number {
  const database = new DatabaseSync(file, { readOnly: true });
  try {
    return Number(database.prepare('PRAGMA user_version').get()?.user_version);
  } catch {
    // The app explains a damaged file.
    return 0;
  } finally {
    database.close();
  }
}
