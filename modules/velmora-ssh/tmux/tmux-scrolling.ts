import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { createLimit } from '#modules/velmora-ssh/limit.ts';
import { runScript } from '#modules/velmora-ssh/run-script.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';
import { clientsHere } from './list-tmux-sessions.ts';

/** Scrolls tmux in the session's terminal, also one that the user has attached by typing. False: it isn't there. */
export type TmuxScrolling = (lines: number) => Promise<boolean>;

/**
 * While it shows earlier lines, tmux takes letters for commands of its own, and runs what is left of the line. So typing waits
 * until a step is done, and first leads back to the last line.
 */
export function createTmuxScrolling(session: Session, connection: Connection): TmuxScrolling {
  const { write } = session;
  const inTurn = createLimit(1);
  /** Until then typing waits for nothing. */
  let hasShownTmux = false;
  let isScrolled = false;

  async function goBack(): Promise<void> {
    if (isScrolled) await runScript(connection, toLastLine).catch(() => {});
    isScrolled = false;
  }

  session.write = async (text) => {
    if (hasShownTmux) await inTurn(goBack);
    await write(text);
  };

  return (lines) =>
    inTurn(async () => {
      const { stdout } = await runScript(connection, scroll, [
        lines < 0 ? 'up' : 'down',
        lines < 0 ? 'Up' : 'Down',
        String(Math.abs(lines)),
      ]);
      isScrolled = stdout.trim() === 'tmux';
      hasShownTmux ||= isScrolled;
      return isScrolled;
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
  case $(tmux display-message -p -t "$session:" '#{pane_in_mode}#{alternate_on}')$1 in
    01*) tmux send-keys -t "$session:" -N "$3" "$2"; exit;;
    0*down) exit;;
    0*) tmux copy-mode -e -t "$session:" \\; send-keys -t "$session:" -X top-line;;
  esac
  tmux send-keys -t "$session:" -X -N "$3" "scroll-$1"
} 2>/dev/null`;

const toLastLine = `${clientsHere}
clients_here | {
  read -r _ session && tmux send-keys -t "$session:" -X cancel
} 2>/dev/null`;
