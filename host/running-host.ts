import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJSONFile, writeJSONFile } from './files/json-file.ts';

/** Lets a second start on the same data folder show the way to the first one. Only its user can read it. */
export interface RunningHost {
  address: string;
  codeKey: string;
}

const fileIn = (dataFolder: string): string => join(dataFolder, 'running.json');

export const announceRunningHost = (dataFolder: string, host: RunningHost): Promise<void> =>
  writeJSONFile(fileIn(dataFolder), host);

export const findRunningHost = (dataFolder: string): Promise<RunningHost | null> =>
  readJSONFile(fileIn(dataFolder));

export const forgetRunningHost = (dataFolder: string): Promise<void> =>
  rm(fileIn(dataFolder), { force: true });

/** Where a browser gets in with a one-time code. */
export const addressWith = (address: string, code: string): string => `${address}?code=${code}`;
