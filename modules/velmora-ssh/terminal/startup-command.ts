import { asksForPassword } from '#contract/ssh/question-words.ts';
import type { SessionEvents } from '#contract/ssh/session.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';

/** A prompt leaves the line open; after a whole line, such as a greeting, more is likely to come. */
const pause = { prompt: 100, line: 1000 };
const longestWait = 3000;

/** What a terminal tells a program about itself: some shells wait for it before they greet. And Ctrl+C, which ends one that hangs. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences begin with one
const isForStart = /^(?:\x03|\x1b(?:[P\]]|\[[?>]?[\d;]*[cnRty]))/;

/**
 * Types a command once the shell has greeted and fallen silent: a shell that still starts would show it twice. While a
 * program asks for a password, as where the user's has expired, it waits for what comes after. What the user types ahead
 * follows it, or the shell would take both for one command.
 */
export function typeStartupCommand(
  command: string,
  session: Session,
  events: EventChannels<SessionEvents>,
): void {
  const { id, terminal, write } = session;
  let ahead = '';
  let latest = performance.now() + longestWait;
  let timer = setTimeout(type, longestWait);
  let line = '';
  const unlisten = events.listen('onData', ({ sessionId, data }) => {
    if (sessionId !== id) return;
    clearTimeout(timer);
    const text = `${line}${data}`.slice(-1000);
    line = text.slice(text.lastIndexOf('\n') + 1);
    if (asksForPassword(line)) {
      latest = Number.POSITIVE_INFINITY;
      return;
    }
    latest = Math.min(latest, performance.now() + longestWait);
    timer = setTimeout(type, Math.min(line ? pause.prompt : pause.line, latest - performance.now()));
  });
  session.write = (text) => {
    if (asksForPassword(line) || isForStart.test(text)) return write(text);
    ahead += text;
  };
  function type() {
    unlisten();
    session.write = write;
    terminal.writeToShell(`${command}\n`);
    if (ahead) void write(ahead);
  }
}
