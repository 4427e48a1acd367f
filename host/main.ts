import { chmodSync, mkdirSync, readdirSync, statfsSync, writeFileSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { hostname, userInfo } from 'node:os';
import { join } from 'node:path';
import { findSystemOpener } from '#modules/velmora-files/system-opener.ts';
import { endWorkBehind } from '#modules/velmora-ssh/contain-failures.ts';
import { endWorkBeside } from '#modules/velmora-ssh/work-beside.ts';
import { readInstalledPackage } from '#modules/velmora-updater/installed-package.ts';
import { lockFileName } from './data-folder-lock.ts';
import { printPlainly } from './print-plainly.ts';
import { showNewHost } from './running-host.ts';
import type { StartedHost } from './start-host.ts';
import { chosenDataFolder } from './system-folders.ts';

/** A server that no longer answers must not hold up the end, nor work without one, for which `process.exit` would wait. */
const closePatience = 5_000;
/** In bytes. With less, the library can't even be opened. */
const leastRoom = 4_000_000;

const { VELMORA_PORT = '7422', VELMORA_OPEN } = process.env;

// The terminal may be closed, or the pipe behind it, while sessions live on.
process.on('SIGHUP', () => {});
process.stdout.on('error', () => {});
process.stderr.on('error', () => {});
printPlainly(process.stderr);
// Nor may one forgotten failure end them all.
process.on('unhandledRejection', (error) => console.error('A failure was not dealt with.', error));

const dataFolder = chosenDataFolder();
try {
  prepareDataFolder(dataFolder);
  await start(dataFolder, readPort(VELMORA_PORT));
} catch (error) {
  const { code = '', message } = error as NodeJS.ErrnoException;
  console.error(message);
  if (['EACCES', 'EPERM'].includes(code))
    console.error(
      'This belongs to another user, as after a start with sudo. Velmora needs your own library.',
    );
  if (isFull(dataFolder))
    console.error(
      `The disk that holds ${dataFolder} is full. Make room there and start Velmora again: all is still there.`,
    );
  process.exit(1);
}

async function start(dataFolder: string, port: number): Promise<void> {
  // Saves a third of the time to start. Not in the system's shared folder, where others could put their own code.
  enableCompileCache(join(dataFolder, 'compiled'));
  const { startHost } = await import('./start-host.ts');
  let host: StartedHost;
  try {
    host = await startHost({
      dataFolder,
      port,
      installedPackage: readInstalledPackage(process.env.VELMORA_PACKAGE),
      onNewAddress: (address) => console.log(address),
    });
  } catch (error) {
    const isRunning = (error as { code?: string }).code === 'data_folder_in_use';
    if (isRunning && (await showNewHost(dataFolder))) process.exit(1);
    throw error;
  }
  // Nor one that nobody has caught: it ends the session in whose work it happened.
  const { recordUncaughtError } = await import('#core/diagnostics/error-capture.ts');
  process.on('unhandledRejection', recordUncaughtError);
  process.on('uncaughtException', (error) => {
    console.error('A failure was not caught.', error);
    recordUncaughtError(error);
    endWorkBehind(error);
  });
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => end(host));
  console.log(host.address);
  if (process.stdout.isTTY) console.log(wayOn(new URL(host.address).port));
  if (VELMORA_OPEN !== '0')
    // The printed address does it too.
    await findSystemOpener()
      ?.openAddress(host.inviteBrowser())
      .catch(() => {});
  // An update may change the files while this host runs: what it loaded later would be of another version.
  const { hostedModules } = await import('./hosted-modules.ts');
  for (const load of Object.values(hostedModules)) await load();
}

function wayOn(port: string): string {
  return `
Open this address in your browser; on another device, through a tunnel:
  ssh -L ${port}:127.0.0.1:${port} ${userAtMachine()}
It lets one browser in: ./start, run again, prints the next.
Velmora goes on when this terminal closes. Ctrl+C ends it; the next ./start goes on with its sessions.`;
}

function userAtMachine(): string {
  try {
    return `${userInfo().username}@${hostname()}`;
  } catch {
    // In a container a user may have no name.
    return hostname();
  }
}

async function end(host: StartedHost): Promise<void> {
  setTimeout(() => process.kill(process.pid, 'SIGKILL'), closePatience).unref();
  await host.close();
  await endWorkBeside();
  process.exit(0);
}

/** Only the user may look into it. A folder with other things in it, and no library, keeps its rights. */
function prepareDataFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const names = readdirSync(folder);
  if (names.length > 0 && !names.some((name) => name === lockFileName || /^velmora-v\d+\.db$/.test(name)))
    throw new Error(`${folder} holds other files. Choose an empty folder for VELMORA_DATA.`);
  chmodSync(folder, 0o700);
  // Marks it as ours from the first moment, should this start be cut short.
  writeFileSync(join(folder, lockFileName), '', { flag: 'a' });
}

function isFull(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < leastRoom;
  } catch {
    return false;
  }
}

function readPort(text: string): number {
  const port = Number(text);
  if (!/^\d+$/.test(text) || port > 65_535)
    throw new Error(`VELMORA_PORT must be a port number, not "${text}".`);
  return port;
}
