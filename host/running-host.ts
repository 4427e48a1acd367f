import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { hostAddress } from '#contract/host-addresses.ts';
import type { SealedText, Sealing } from '#contract/platform/database.ts';
import { isLocked } from './data-folder-lock.ts';
import { createSealer, createSealing } from './database/sealing.ts';
import { readJSONFile, writeJSONFile } from './files/json-file.ts';
import { makeOneTimeCode } from './web/one-time-codes.ts';

/** Lets a second start on the same data folder show the way to the first one. */
interface RunningHost {
  address: string;
  pid?: number;
  /** Missing while the keyring is locked: then only the running host shows the way in. */
  codeKey: SealedText | null;
}

const fileIn = (dataFolder: string): string => join(dataFolder, 'running.json');

/** Until the answer is called. */
export async function announceRunningHost(
  dataFolder: string,
  { address, codeKey }: { address: string; codeKey: string },
  sealing: Sealing,
): Promise<() => Promise<void>> {
  const announce = (sealed: SealedText | null) =>
    writeJSONFile(fileIn(dataFolder), { address, pid: process.pid, codeKey: sealed } satisfies RunningHost);
  await announce(null);
  let isOver = false;
  // The start doesn't wait for a keyring that asks its user.
  sealing
    .seal(codeKey)
    .then((sealed) => (isOver ? undefined : announce(sealed)))
    .catch(() => {});
  return async () => {
    isOver = true;
    await forgetRunningHost(dataFolder);
  };
}

const beginPatience = 30_000;
/** Of two starts at once, the second comes before the first has its address, and the key to it. */
export async function showNewHost(dataFolder: string): Promise<boolean> {
  const end = Date.now() + beginPatience;
  while (!(await readJSONFile<RunningHost>(fileIn(dataFolder)))?.codeKey && Date.now() < end)
    await sleep(200);
  return await showRunningHost(dataFolder);
}

/** Prints the way in, and how to end it. False: none runs with this folder, or it has just begun to. */
export async function showRunningHost(dataFolder: string): Promise<boolean> {
  const host = await readJSONFile<RunningHost>(fileIn(dataFolder));
  if (!host || !isLocked(dataFolder)) return false;
  const sealing = createSealing(createSealer(dataFolder));
  const codeKey = host.codeKey && (await sealing.open(host.codeKey).catch(() => null));
  console.log(codeKey ? addressWith(host.address, makeOneTimeCode(codeKey)) : host.address);
  // Earlier versions note no process.
  const way = host.pid ? `kill ${host.pid}` : 'Ctrl+C where it was started';
  console.error(
    `Velmora is already running. To start it anew, as after an update, first end it with its sessions: ${way}`,
  );
  return true;
}

export const forgetRunningHost = (dataFolder: string): Promise<void> =>
  rm(fileIn(dataFolder), { force: true });

/** Where a browser gets in with a one-time code. */
export const addressWith = (address: string, code: string): string =>
  new URL(hostAddress.enter + code, address).href;
