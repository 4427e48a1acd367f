import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The user's choice, or where this system keeps the data of apps. */
export function chosenDataFolder(): string {
  const { env, platform } = process;
  if (env.VELMORA_DATA) return resolve(env.VELMORA_DATA);
  if (platform === 'darwin') return join(homedir(), 'Library/Application Support/Velmora');
  if (platform === 'win32') return join(env.LOCALAPPDATA ?? join(homedir(), 'AppData/Local'), 'Velmora');
  return join(env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'velmora');
}

/** The user's own folder for downloads. */
export function userDownloadsFolder(): string {
  if (process.env.TERMUX_VERSION) return join(homedir(), 'storage/downloads');
  const named = process.env.XDG_DOWNLOAD_DIR || /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(readUserFolders())?.[1];
  return named?.replace('$HOME', homedir()) ?? join(homedir(), 'Downloads');
}

function readUserFolders(): string {
  try {
    const settings = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    return readFileSync(join(settings, 'user-dirs.dirs'), 'utf8');
  } catch {
    return '';
  }
}
