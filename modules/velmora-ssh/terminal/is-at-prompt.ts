import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import { clientsHere } from '#modules/velmora-ssh/tmux/list-tmux-sessions.ts';

/**
 * Whether the terminal shows a shell of this server that waits for a command. An editor doesn't, nor does the shell of another
 * server that the user has gone on to, though its prompt looks the same.
 */
export async function isAtPrompt(connection: Connection): Promise<boolean> {
  return (await runScript(connection, findPrompt)).exitCode === 0;
}

/**
 * The shell that the terminal shows: that of tmux's active pane, else the one that the SSH server has started for this
 * connection, as it has this script. It waits when it is itself what has the terminal.
 */
const findPrompt = `${clientsHere}
pane=$(clients_here | { read -r _ session && tmux display-message -p -t "$session:" '#{pane_pid}'; })
if [ -r /proc/self/stat ]; then
  cat /proc/[0-9]*/stat 2>/dev/null |
    sed -n 's/^\\([0-9]*\\) (\\(.*\\)) . \\([0-9]*\\) \\([0-9]*\\) [0-9]* [0-9]* \\([-0-9]*\\) .*/\\1 \\3 \\4 \\5 \\2/p'
else
  ps -A -o pid= -o ppid= -o pgid= -o tpgid= -o comm=
fi | {
  while read -r pid parent group front name; do
    if [ "$pane" ]; then [ "$pid" = "$pane" ]; else [ "$parent" = "$PPID" ]; fi || continue
    # A shell may have made way for a program.
    case $name in *ssh) continue;; *sh) [ "$group" = "$front" ] && exit 0;; esac
  done
  exit 1
}`;
