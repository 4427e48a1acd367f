import { asksForPassword } from '#contract/ssh/question-words.ts';
import type { SessionEvents } from '#contract/ssh/session.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';

/** A prompt leaves the line open; after a whole line, such as a greeting, more is likely to come. */
const pause = { prompt: 100, line: 1000 };
const longestWait = 3000;

/**
 * Types a command once the shell has greeted and fallen silent: a shell that still starts would show it twice. While a
 * program asks for a password, as where the user's has expired, it waits for what comes after.
 */
export function typeStartupCommand(
  command: string,
  { id, terminal }: Session,
  events: EventChannels<SessionEvents>,
): void {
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
  function type() {
    unlisten();
    terminal.writeToShell(`${command}\n`);
  }
}
