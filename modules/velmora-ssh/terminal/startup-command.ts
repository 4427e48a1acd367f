import type { SessionEvents } from '#contract/ssh/session.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Session } from '#modules/velmora-ssh/session.ts';

/** A prompt leaves the line open; after a whole line, such as a greeting, more is likely to come. */
const pause = { prompt: 100, line: 1000 };
const longestWait = 3000;

/** Types a command once the shell has greeted and fallen silent: a shell that still starts would show it twice. */
export function typeStartupCommand(
  command: string,
  { id, terminal }: Session,
  events: EventChannels<SessionEvents>,
): void {
  const started = performance.now();
  let timer = setTimeout(type, longestWait);
  const unlisten = events.listen('onData', ({ sessionId, data }) => {
    if (sessionId !== id) return;
    clearTimeout(timer);
    const quiet = data.endsWith('\n') ? pause.line : pause.prompt;
    timer = setTimeout(type, Math.min(quiet, started + longestWait - performance.now()));
  });
  function type() {
    unlisten();
    terminal.writeToShell(`${command}\n`);
  }
}
