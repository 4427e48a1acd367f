import type { ProgramScroll } from '#contract/terminal-view.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';
import { clientsHere } from './list-tmux-sessions.ts';

/**
 * Scrolls the pane there, of tmux in the session's terminal, also one that the user has attached by typing. False: it isn't
 * there.
 */
export type TmuxScrolling = (scroll: ProgramScroll) => Promise<boolean>;

/** Those that leave tmux's view of earlier lines: "q", Escape and Enter. */
const waysBack = ['q', '\x1b', '\r'];

/**
 * While it shows earlier lines, tmux takes letters for commands of its own, and runs what is left of the line. So typing waits
 * until a step is done, and first leads back to the last line. A key that is there to lead back does no more.
 */
export function createTmuxScrolling(session: Session, connection: Connection): TmuxScrolling {
  const { write } = session;
  const inTurn = createLimit(1);
  /** Until then typing waits for nothing. */
  let hasShownTmux = false;
  const scrolled = new Set<string>();

  /** Whether the pane that gets the keys showed earlier lines. */
  async function goBack(): Promise<boolean> {
    if (!scrolled.size) return false;
    const result = await runScript(connection, toLastLine, [...scrolled]).catch(() => null);
    scrolled.clear();
    return Boolean(result?.stdout);
  }

  session.write = async (text) => {
    if (hasShownTmux && (await inTurn(goBack)) && waysBack.includes(text)) return;
    await write(text);
  };

  return ({ lines, column, row }) =>
    inTurn(async () => {
      const { stdout } = await runScript(connection, scroll, [
        lines < 0 ? 'up' : 'down',
        lines < 0 ? 'Up' : 'Down',
        String(Math.abs(lines)),
        String(column),
        String(row),
      ]);
      const [tmux, pane] = stdout.split('\n');
      if (pane) scrolled.add(pane);
      hasShownTmux ||= Boolean(tmux);
      return Boolean(tmux);
    });
}

/**
 * A program that has the pane to itself gets arrow keys. For all others tmux shows earlier lines, until the last one is back.
 * Its cursor goes to the first of them: that line tmux keeps in sight when the terminal changes its size.
 */
const scroll = `${clientsHere}
clients_here | {
  read -r _ session || exit 0
  echo tmux
  tmux list-panes -t "$session:" -F '#{window_zoomed_flag}#{pane_active} #{pane_left} #{pane_right} \
#{pane_top} #{pane_bottom} #{pane_id} #{pane_in_mode}#{alternate_on}' |
    while read -r shown left right top bottom pane state; do
      # One that fills the window hides the others. The line behind a pane counts as its own.
      [ "$shown" != 10 ] && [ "$4" -ge "$left" ] && [ "$4" -le $((right + 1)) ] &&
        [ "$5" -ge "$top" ] && [ "$5" -le $((bottom + 1)) ] || continue
      echo "$pane"
      case $state$1 in
        01*) tmux send-keys -t "$pane" -N "$3" "$2"; exit;;
        0*down) exit;;
        0*) tmux copy-mode -e -t "$pane" \\; send-keys -t "$pane" -X top-line;;
      esac
      tmux send-keys -t "$pane" -X -N "$3" "scroll-$1"
      exit
    done
} 2>/dev/null`;

const toLastLine = `for pane; do
  case $(tmux display-message -p -t "$pane" '#{?pane_active,#{pane_in_mode},}') in [1-9]*) echo "$pane";; esac
  tmux send-keys -t "$pane" -X cancel
done 2>/dev/null`;
