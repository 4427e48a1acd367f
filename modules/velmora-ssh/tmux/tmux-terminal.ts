import { namedFailure } from '#contract/failure.ts';
import { quoteForShell } from '#contract/quote-for-shell.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { commandFailure, furtherFolders } from '#modules/velmora-ssh/run-script.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';
import { openShell } from '#modules/velmora-ssh/terminal/shell.ts';
import type { TerminalLine } from '#modules/velmora-ssh/terminal/terminal-line.ts';

/** Shows tmux in a session's terminal, on a channel of its own: the shell under it may be busy with anything. */
export interface TmuxTerminal {
  /** Makes changes wait for each other. */
  change(work: () => Promise<void>): Promise<void>;
  open(tmuxSessionId: string): Promise<void>;
  /** Does nothing when no tmux is open here. */
  close(): void;
}

export function createTmuxTerminal(
  { terminal }: Session,
  connection: Connection,
  onLeft: () => void,
): TmuxTerminal {
  let closeCurrent: (() => void) | null = null;

  const close = () => closeCurrent?.();

  return {
    change: createLimit(1),
    async open(tmuxSessionId) {
      const program = await openShell(connection, {
        ...terminal.size(),
        backspaceMode: 'default',
        isUTF8: true,
        command: attach(tmuxSessionId),
      });
      const line = await untilDrawn(program.line, program.ended).catch((error) => {
        program.close();
        throw error;
      });
      close();
      const uncover = terminal.cover(line);
      const finish = () => {
        if (closeCurrent !== finish) return;
        closeCurrent = null;
        uncover();
        program.close();
        onLeft();
      };
      closeCurrent = finish;
      program.ended.then(finish);
    },
    close,
  };
}

/** Its farewell would land on the screen of the shell, so it may only draw. */
const attach = (tmuxSessionId: string) =>
  `exec /bin/sh -c 'unset TMUX; PATH=$PATH:${furtherFolders}; exec tmux -u attach-session -t "$1" >/dev/null' \
tmux ${quoteForShell(tmuxSessionId)}`;

/** What tmux says before it draws is why it can't. The answer gives what has been read here once more. */
async function untilDrawn(line: TerminalLine, ended: Promise<void>): Promise<TerminalLine> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const read: Buffer[] = [];
  const text = () => Buffer.concat(read).toString();
  line.read((bytes) => {
    read.push(bytes);
    if (bytes.includes('\x1b')) resolve();
  });
  ended.then(() => reject(commandFailure(text())));
  const timer = setTimeout(
    () => reject(namedFailure('tmux_silent', { theirWords: text().slice(-1000) })),
    15_000,
  );
  await promise.finally(() => clearTimeout(timer));
  line.read(null);
  return {
    ...line,
    read(listener) {
      if (listener) for (const bytes of read.splice(0)) listener(bytes);
      line.read(listener);
    },
  };
}
