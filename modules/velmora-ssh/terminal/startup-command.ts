import { asksForPassword } from '#contract/ssh/question-words.ts';
import type { SessionEvents } from '#contract/ssh/session.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';
import { runsNoScripts } from '#modules/velmora-ssh/start-reader.ts';
import { findKeyReader, type KeyReader } from './is-at-prompt.ts';

/** A prompt leaves the line open; after a whole line, such as a greeting, more is likely to come. */
const pause = { prompt: 100, line: 1000 };
const longestWait = 3000;
/** A device may show its own command line for whatever it is asked to run, and say no more. Its user types meanwhile. */
const longestLook = 5000;

/** What a terminal tells a program about itself: some shells wait for it before they greet. And Ctrl+C, which ends one that hangs. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences begin with one
const isForStart = /^(?:\x03|\x1b(?:[P\]]|\[[?>]?[\d;]*[cnRty]))/;

/**
 * Types a command at the shell's first prompt: a shell that still starts would show it twice, and what it asks would get it
 * for an answer. Where the terminal shows a program instead, as start-up files may go on with an editor in tmux, nobody gets
 * it. What the user types ahead follows it, or the shell would take both for one command.
 */
export function typeStartupCommand(
  command: string,
  session: Session,
  connection: Connection,
  events: EventChannels<SessionEvents>,
): void {
  const { id, terminal, write } = session;
  /** Null once the shell has asked something, and what the user types is for that. */
  let ahead: string | null = '';
  let isLineOpen = false;
  let isOver = false;
  let line = '';
  let latest = performance.now() + longestWait;
  let nextLook = pause.line;
  let timer: NodeJS.Timeout | undefined = setTimeout(look, longestWait);
  const unlisten = events.listen('onData', ({ sessionId, data }) => {
    if (sessionId !== id) return;
    cancelLook();
    const text = `${line}${data}`.slice(-1000);
    line = text.slice(text.lastIndexOf('\n') + 1);
    if (asksForPassword(line)) {
      latest = Number.POSITIVE_INFINITY;
      return;
    }
    latest = Math.min(latest, performance.now() + longestWait);
    const rest = Math.max(0, latest - performance.now());
    timer = setTimeout(look, Math.min(line ? pause.prompt : pause.line, rest));
  });
  session.write = (text) => {
    if (asksForPassword(line) || isForStart.test(text)) return write(text);
    isLineOpen = !/[\r\n]$/.test(text);
    if (ahead === null) return write(text);
    ahead += text;
  };

  async function look() {
    cancelLook();
    const reader = await findReader(session, connection);
    if (isOver) return;
    if (reader === 'busy shell' || (ahead === null && isLineOpen)) {
      if (ahead) void write(ahead);
      ahead = null;
      latest = Number.POSITIVE_INFINITY;
      // The prompt may have come meanwhile.
      timer ??= setTimeout(look, nextLook);
      nextLook *= 2;
      return;
    }
    stop();
    if (reader === 'prompt') terminal.writeToShell(`${command}\n`);
    else events.emit('onCommandLeft', { sessionId: id, command });
    if (ahead) void write(ahead);
  }
  function cancelLook() {
    clearTimeout(timer);
    timer = undefined;
  }
  function stop() {
    isOver = true;
    cancelLook();
    unlisten();
    forgetEnd();
    session.write = write;
  }
  const forgetEnd = session.onEnd(stop);
}

async function findReader({ terminal }: Session, connection: Connection): Promise<KeyReader> {
  if (connection.isRestricted) return 'prompt';
  const reader = await unlessAborted(AbortSignal.timeout(longestLook), findKeyReader(connection)).catch(
    (error) => (runsNoScripts(error) ? 'prompt' : 'program'),
  );
  // Some shells have names of their own, and some start-up files lead on to another server.
  return reader === 'program' && !terminal.isFullScreen() ? 'prompt' : reader;
}
