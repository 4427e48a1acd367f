import type { ShownScreen } from '#contract/ssh/screens.ts';
import { reportError } from '#core/errors/report-error.ts';
import { getVelmoraNativeModule } from './engine-client/engine.ts';
import { hostSessions } from './host-sessions.ts';
import type { RunningRecords } from './running-records.ts';

export type LeftScreen = ShownScreen & { id: string };

/** Milliseconds between two looks at what terminals show: all that a killed host may lose of them. */
const shortestPause = 5000;
/** Characters a millisecond. A full terminal takes 0.1 s of a processor and 100 kB of the disk, so the next look waits. */
const writingSpeed = 10;
/** Milliseconds. The host has five seconds to end, and its servers want some of them. */
const timeToEnd = 3000;

/** Writes down now and then what the terminals show, and a last time when it is stopped. */
export function keepScreens(
  records: RunningRecords<LeftScreen>,
  left: readonly LeftScreen[],
): () => Promise<void> {
  let last = new Map(left.map((screen) => [screen.id, screen]));
  let isOver = false;
  let timer: ReturnType<typeof setTimeout>;

  /** Resolves with the number of characters that were new. */
  async function write(): Promise<number> {
    let written = 0;
    const now = new Map<string, LeftScreen>();
    for (const screen of await getVelmoraNativeModule().readScreens()) {
      const id = screen.screenId;
      if (!hostSessions.getSession(id)) continue;
      const before = last.get(id);
      const isSame = before?.text === screen.text && before.cols === screen.cols;
      if (!isSame) written += screen.text.length;
      now.set(id, isSame ? before : { id, ...screen });
    }
    last = now;
    records.keep([...now.values()]);
    return written;
  }

  async function goOn(pause: number): Promise<void> {
    await new Promise((resolve) => {
      timer = setTimeout(resolve, pause);
    });
    const written = await write().catch(reportError);
    if (!isOver) void goOn(Math.max(shortestPause, (written ?? 0) / writingSpeed));
  }

  void goOn(shortestPause);
  return async () => {
    isOver = true;
    clearTimeout(timer);
    await Promise.race([write(), new Promise((resolve) => setTimeout(resolve, timeToEnd))]);
  };
}
