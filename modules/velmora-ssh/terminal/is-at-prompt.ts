import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { clientsHere } from '#modules/velmora-ssh/tmux/list-tmux-sessions.ts';

/** What reads the keys of a terminal: a shell of this server that waits for a command, or one that still starts or asks something. */
type KeyReader = 'prompt' | 'busy shell' | 'program';

/**
 * Whether the terminal shows a shell of this server that waits for a command. An editor doesn't, nor does the shell of another
 * server that the user has gone on to, though its prompt looks the same.
 */
export const isAtPrompt = async (connection: Connection): Promise<boolean> =>
  (await findKeyReader(connection)) === 'prompt';

/** `isFullScreen`: then tmux alone may show a prompt. An editor that start-up files began can look like their shell. */
export async function findKeyReader(connection: Connection, isFullScreen = false): Promise<KeyReader> {
  const { exitCode } = await runScript(
    connection,
    `${findPane}${isFullScreen ? '\n[ "$pane" ] || exit 1' : ''}${findShell}`,
  );
  if (exitCode === 0) return 'prompt';
  return exitCode === isBusy ? 'busy shell' : 'program';
}

const isBusy = 2;

const findPane = `${clientsHere}
pane=$(clients_here | { read -r _ session && tmux display-message -p -t "$session:" '#{pane_pid}'; })`;

/**
 * The shell that the terminal shows: that of tmux's active pane, else the one that the SSH server has started for this
 * connection, as it has this script. It waits when it is itself what has the terminal, and edits the line itself: where
 * start-up files ask something, the terminal does that, or at least shows what is typed. Only of bash and zsh is that known.
 */
const findShell = `
all=$(if [ -r /proc/self/stat ]; then
  cat /proc/[0-9]*/stat 2>/dev/null |
    sed -n 's/^\\([0-9]*\\) (\\(.*\\)) . \\([0-9]*\\) \\([0-9]*\\) [0-9]* [0-9]* \\([-0-9]*\\) .*/\\1 \\3 \\4 \\5 \\2/p'
else
  ps -A -o pid= -o ppid= -o pgid= -o tpgid= -o comm=
fi)
while read -r pid parent group front name; do
  if [ "$pane" ]; then [ "$pid" = "$pane" ]; else [ "$parent" = "$PPID" ]; fi || continue
  # A shell may have made way for a program.
  case $name in *ssh) continue;; *sh) [ "$group" = "$front" ] || continue;; *) continue;; esac
  # What start-up files begin has the terminal together with them.
  case $all in *" $front $front screen"*) continue;; esac
  case $name in *bash|*zsh)
    terminal=$(readlink "/proc/$pid/fd/0" || echo "/dev/$(ps -o tty= -p "$pid")")
    case $(stty -a <"$terminal") in *' echo '*|*' icanon'*) exit ${isBusy};; esac
  esac
  exit 0
done <<.
$all
.
exit 1`;
