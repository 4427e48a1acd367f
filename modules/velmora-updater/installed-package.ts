import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** The app package that the host runs in, as its launcher describes it. */
export interface InstalledPackage {
  packageName: string;
  versionCode: number;
  /**
   * A program of the package that speaks to the system: "can-install" ends with 0 when the app may install packages,
   * "ask-permission" opens the system's page for that, "install" with a content address opens the installer.
   */
  installer: string;
}

/** Null where no file is named: then whoever installed the host updates it too. */
export function readInstalledPackage(file: string | undefined): InstalledPackage | null {
  if (!file) return null;
  const { packageName, versionCode, installer } = JSON.parse(readFileSync(file, 'utf8'));
  if (!packageName || !installer || !Number.isSafeInteger(versionCode))
    throw new Error(`${file} doesn't describe an installed package.`);
  return { packageName, versionCode, installer };
}

export async function callInstaller(
  { installer }: InstalledPackage,
  task: 'can-install' | 'ask-permission' | 'install',
  ...details: string[]
): Promise<void> {
  await run(installer, [task, ...details]);
}
