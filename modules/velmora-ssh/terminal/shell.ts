import type { ClientChannel, PseudoTtyOptions } from 'ssh2';
import type { BackspaceMode } from '#contract/ssh/connection.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { openWithWindow } from '#modules/velmora-ssh/connection/ssh2-internals.ts';
import { withoutTerminal } from './line-without-terminal.ts';
import type { TerminalLine } from './terminal-line.ts';

/** The library would let a server send 2 MB ahead, and Ctrl-C would come late by as much. */
const shellWindow = 256 * 1024;

const mostInput = 32 * 1024 * 1024;

export interface Shell {
  line: TerminalLine;
  /** Resolves after the last output. */
  ended: Promise<void>;
  /** Whether the server has ended it, as far as is known at this moment. */
  hasExited(): boolean;
  /** It has not ended by itself. */
  wasKilled(): boolean;
  close(): void;
}

export interface ShellOptions extends TerminalSize {
  backspaceMode: BackspaceMode;
  /**
   * Tells the server so. Else Backspace takes a part of a character where no locale is set; a locale of the server's
   * own goes before ours. Switches and the like may hang up at a word that they don't know.
   */
  isUTF8: boolean;
  /** Runs in the shell's place. */
  command?: string;
}

/** Opens the user's shell, or runs a command in its place. */
export async function openShell(
  connection: Connection,
  { cols, rows, backspaceMode, isUTF8, command }: ShellOptions,
): Promise<Shell> {
  const terminal: PseudoTtyOptions = {
    cols,
    rows,
    term: 'xterm-256color',
    // The server's own line editing must take the same key for backspace.
    modes: { VERASE: backspaceMode === 'ctrl_h' ? 8 : 127, ...(isUTF8 && { IUTF8: 1 }) },
  };
  const env = isUTF8 ? { LANG: 'C.UTF-8' } : {};
  let grant: (bytes: number) => void = () => {};
  const open = async (pty: PseudoTtyOptions | false) => {
    const { client } = connection;
    const opened = await openWithWindow(
      client,
      shellWindow,
      (done) => (command ? client.exec(command, { pty }, done) : client.shell(pty, done)),
      env,
    );
    grant = opened.grant;
    return opened.channel;
  };
  let hasTerminal = true;
  const channel = await connection.openChannel(() =>
    open(terminal).catch((error: Error) => {
      if (!/pseudo-terminal/.test(error.message)) throw error;
      hasTerminal = false;
      return open(false); // some servers and devices have none, but a shell
    }),
  );
  channel.once('close', connection.holdChannel());
  const shell = createShell(channel, grant);
  if (hasTerminal) return shell;
  const input = { interrupt: () => channel.signal('INT'), end: () => channel.end() };
  return { ...shell, line: withoutTerminal(shell.line, input) };
}

function createShell(channel: ClientChannel, grant: (bytes: number) => void): Shell {
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  let exited = false;
  let isKilled = false;
  const exit = () => {
    exited = true;
  };
  channel
    .on('exit', (_code: number | null, signal?: string) => {
      exit();
      isKilled = Boolean(signal);
    })
    .on('end', exit)
    .on('close', resolve)
    .on('error', () => {});
  let reader: ((bytes: Buffer) => void) | null = null;
  let granted = 0;
  return {
    ended,
    hasExited: () => exited,
    wasKilled: () => isKilled,
    close() {
      channel.close();
      // It counts as open until all that it has sent is read.
      for (const stream of [channel, channel.stderr]) stream.resume();
    },
    line: {
      read(listener) {
        for (const stream of [channel, channel.stderr]) {
          if (reader) stream.off('data', reader).pause();
          if (listener) stream.on('data', listener).resume();
        }
        reader = listener;
      },
      write(bytes) {
        // A server that asks the terminal questions and reads no answer would fill the memory.
        if (channel.writable && channel.writableLength < mostInput) channel.write(bytes);
      },
      resize: ({ cols, rows }) => channel.setWindow(rows, cols, 0, 0),
      taken(bytes) {
        granted += bytes;
        if (granted < shellWindow / 4) return;
        grant(granted);
        granted = 0;
      },
    },
  };
}
