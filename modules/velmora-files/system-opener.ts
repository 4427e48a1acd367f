import { spawn } from 'node:child_process';

export interface SystemOpener {
  openAddress(address: string): Promise<void>;
  /** With its usual app, or shown in its folder where opening could mean running it. */
  openFile(path: string): Promise<void>;
}

/** A program that lives longer has found its app. */
const failsWithin = 1_500;

/** Null on a machine without a screen. */
export function findSystemOpener(): SystemOpener | null {
  const commands = systemCommands();
  return (
    commands && {
      openAddress: (address) => run([...commands.address, address]),
      openFile: (path) => run([...commands.file, path]),
    }
  );
}

function systemCommands(): { address: string[]; file: string[] } | null {
  const { env, platform } = process;
  if (platform === 'darwin') return { address: ['open'], file: ['open', '-R'] };
  if (platform === 'win32')
    return { address: ['rundll32', 'url.dll,FileProtocolHandler'], file: ['explorer', '/select,'] };
  if (env.TERMUX_VERSION) return { address: ['termux-open-url'], file: ['termux-open'] };
  return env.DISPLAY || env.WAYLAND_DISPLAY ? { address: ['xdg-open'], file: ['xdg-open'] } : null;
}

function run([program = '', ...args]: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    child.unref();
    child.on('error', reject);
    child.on('exit', (code) => {
      // The file manager of Windows always ends with 1.
      if (code && program !== 'explorer') reject(new Error(`No app opens this here (${program}: ${code}).`));
      else resolve();
    });
    setTimeout(resolve, failsWithin).unref();
  });
}
