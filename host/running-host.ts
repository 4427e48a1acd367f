import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hostAddress } from '#contract/host-addresses.ts';
import type { SealedText, Sealing } from '#contract/platform/database.ts';
import { readJSONFile, writeJSONFile } from './files/json-file.ts';
import { makeOneTimeCode } from './web/one-time-codes.ts';

/** Lets a second start on the same data folder show the way to the first one. */
interface RunningHost {
  address: string;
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
  const announce = (host: RunningHost) => writeJSONFile(fileIn(dataFolder), host);
  await announce({ address, codeKey: null });
  let isOver = false;
  // The start doesn't wait for a keyring that asks its user.
  sealing
    .seal(codeKey)
    .then((sealed) => (isOver ? undefined : announce({ address, codeKey: sealed })))
    .catch(() => {});
  return async () => {
    isOver = true;
    await forgetRunningHost(dataFolder);
  };
}

/** Null: none has announced itself. */
export async function findWayIn(dataFolder: string, sealing: Sealing): Promise<string | null> {
  const host = await readJSONFile<RunningHost>(fileIn(dataFolder));
  if (!host) return null;
  const codeKey = host.codeKey && (await sealing.open(host.codeKey).catch(() => null));
  return codeKey ? addressWith(host.address, makeOneTimeCode(codeKey)) : host.address;
}

export const forgetRunningHost = (dataFolder: string): Promise<void> =>
  rm(fileIn(dataFolder), { force: true });

/** Where a browser gets in with a one-time code. */
export const addressWith = (address: string, code: string): string =>
  new URL(hostAddress.enter + code, address).href;
