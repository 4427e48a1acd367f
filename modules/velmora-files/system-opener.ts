import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { mediaTypeOf } from './media-type.ts';

export interface SystemOpener {
  openAddress(address: string): Promise<void>;
  /** With its usual app, or shown in its folder where opening could mean running it. */
  openFile(path: string): Promise<void>;
}

interface Command {
  program: string;
  args: string[];
  /** For what other users shall not read in the list of processes. */
  input?: string;
}

/** A program that lives longer has found its app. */
const failsWithin = 1_500;

/** Null on a machine without a screen. */
export function findSystemOpener(): SystemOpener | null {
  const { env, platform } = process;
  const opener = (address: (address: string) => Command, file: (path: string) => Command): SystemOpener => ({
    openAddress: (one) => run(address(one)),
    openFile: (path) => run(file(path)),
  });
  const by =
    (program: string, ...args: string[]) =>
    (what: string): Command => ({ program, args: [...args, what] });

  if (platform === 'darwin') return opener(byScript, by('open', '-R'));
  // Here, and on Android, users don't see each other's processes.
  if (platform === 'win32')
    return opener(by('rundll32', 'url.dll,FileProtocolHandler'), by('explorer', '/select,'));
  if (env.TERMUX_VERSION) return opener(by('termux-open-url'), by('termux-open'));
  if (!env.DISPLAY && !env.WAYLAND_DISPLAY) return null;
  // Some desktops and Wine start programs at once, and know one by its content where the name doesn't tell what it is.
  return opener(by('xdg-open'), (path) => by('xdg-open')(mediaTypeOf(path) ? path : dirname(path)));
}

const byScript = (address: string): Command => ({
  program: 'osascript',
  args: ['-'],
  input: `open location ${JSON.stringify(address)}`,
});

function run({ program, args, input }: Command): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: [input === undefined ? 'ignore' : 'pipe', 'ignore', 'ignore'],
      detached: true,
    });
    child.unref();
    child.on('error', reject);
    child.on('exit', (code) => {
      // The file manager of Windows always ends with 1.
      if (code && program !== 'explorer') reject(new Error(`No app opens this here (${program}: ${code}).`));
      else resolve();
    });
    child.stdin?.on('error', () => {}).end(input);
    setTimeout(resolve, failsWithin).unref();
  });
}
