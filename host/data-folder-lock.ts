import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Failure } from '#contract/failure.ts';
import { failure } from './database/failure.ts';

export const lockFileName = 'host.lock';

const databaseIsLocked = 5;

/**
 * Keeps every other host out of the folder until the answer is called (mutex between processes). Throws with the code
 * "data_folder_in_use". The system itself lifts the lock of a process that was killed, which is why an SQLite file
 * stands in for a plain one.
 */
export function lockDataFolder(folder: string): () => void {
  const lock = new DatabaseSync(join(folder, lockFileName));
  try {
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if ((error as { errcode?: number }).errcode !== databaseIsLocked) throw error;
    throw failure('data_folder_in_use', `Velmora is already running with the data folder ${folder}.`, error);
  }
  return () => lock.close();
}

/** Whether a host has the folder at the moment. */
export function isLocked(folder: string): boolean {
  try {
    lockDataFolder(folder)();
    return false;
  } catch (error) {
    if ((error as Failure).code === 'data_folder_in_use') return true;
    throw error;
  }
}
