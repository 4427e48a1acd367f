import { randomUUID } from 'node:crypto';
import { failureWords } from '#contract/failure.ts';
import type { SessionMarks, TerminalEncoding } from '#contract/ssh/connection.ts';
import type { SessionClosed, SessionEvents } from '#contract/ssh/session.ts';
import type { TerminalSize } from '#contract/terminal-size.ts';
import type { Loss } from './connection/connect-failure.ts';
import type { Connection } from './connection/connection.ts';
import type { EventChannels } from './event-channels.ts';
import type { Screens } from './screens/screen-calls.ts';
import { createTerminal, type Terminal, type TerminalOptions } from './terminal/terminal.ts';

/** One connection of the user, with its terminal and whatever else runs over it. */
export interface Session {
  readonly id: string;
  /** Null for Telnet, which has neither commands nor files nor forwards. */
  readonly connection: Connection | null;
  /** Of the text of terminals and commands, and of file names. */
  readonly encoding: TerminalEncoding;
  readonly terminal: Terminal;
  /** The next connection on the same screen, whenever it comes. Null: the user has closed the terminal. */
  readonly next: Promise<Session | null>;
  /** What the user types, and the size of his view. */
  write(text: string): void | Promise<void>;
  resize(size: TerminalSize): void | Promise<void>;
  /** Called before the connection is closed, so that the server can still be tidied up; 2 seconds at most. */
  onEnd(tidyUp: TidyUp): () => void;
  end(reason: SessionClosed['closeReason'], loss?: Loss): Promise<void>;
}

type TidyUp = (reason: SessionClosed['closeReason']) => void | Promise<void>;

const timeToTidyUp = 2000;

export interface Sessions {
  /** Throws "session is not connected". */
  find(sessionId: string): Session;
  /** The same for what needs SSH. */
  findConnection(sessionId: string): Connection;
  all(): Session[];
  open(options: SessionOptions): Session;
}

export interface SessionOptions extends Omit<TerminalOptions, 'output'> {
  connection: Connection | null;
  marks: Pick<SessionMarks, 'screenId' | 'scrollback'>;
  close(): void;
}

export function createSessions(events: EventChannels<SessionEvents>, screens: Screens): Sessions {
  const sessions = new Map<string, Session>();

  function find(sessionId: string): Session {
    const session = sessions.get(sessionId);
    if (!session) throw new Error(failureWords.notConnected);
    return session;
  }

  return {
    find,
    findConnection(sessionId) {
      const { connection } = find(sessionId);
      if (!connection) throw new Error('This tool requires an SSH session.');
      return connection;
    },
    all: () => [...sessions.values()],
    open({ connection, close, marks, ...options }) {
      const id = randomUUID();
      const { screenId = id, scrollback } = marks;
      const screen = screens.open(screenId, options.size, scrollback);
      const former = screen.session;
      const isFollowing = Boolean(former) || screen.hasEnded;
      const tidyUps = new Set<TidyUp>();
      const next = Promise.withResolvers<Session | null>();
      let isOver = false;
      let ending: Promise<void> | undefined;
      const terminal = createTerminal({
        ...options,
        output: {
          screen: {
            ...screen.kept,
            // The page doesn't hear the rest, and the next session goes on from what both have.
            add(text) {
              if (!isOver) screen.kept.add(text);
            },
          },
          emit(data) {
            if (!isOver) events.emit('onData', { sessionId: id, screenId, stream: 'output', data });
          },
          emitScreen: screen.emit,
        },
      });

      async function finish(reason: SessionClosed['closeReason'], { message, details }: Loss) {
        sessions.delete(id);
        // The app no longer listens to a session that it has ended itself.
        const shown = reason === 'user-disconnect' ? terminal.leave() : terminal.finish();
        const tidied = Promise.allSettled([...tidyUps].map(async (tidyUp) => tidyUp(reason)));
        await (tidyUps.size &&
          Promise.race([tidied, new Promise((resolve) => setTimeout(resolve, timeToTidyUp))]));
        close();
        await shown;
        isOver = true;
        if (screen.session === session) screen.hasEnded = true;
        if (!marks.screenId) await screens.calls.forgetScreen(id);
        events.emit('onClose', {
          sessionId: id,
          stream: 'status',
          data: message,
          ...(details && { details }),
          closeReason: reason === 'remote-exit' && !terminal.hasJustEntered() ? 'turned-away' : reason,
        });
      }

      const session: Session = {
        id,
        connection,
        encoding: options.encoding,
        terminal,
        next: next.promise,
        write: terminal.write,
        resize: terminal.resize,
        onEnd(tidyUp) {
          tidyUps.add(tidyUp);
          return () => tidyUps.delete(tidyUp);
        },
        end(reason, loss = { message: 'Connection closed.' }) {
          ending ??= finish(reason, loss);
          return ending;
        },
      };
      sessions.set(id, session);
      screen.tellNext(session);
      screen.tellNext = next.resolve;
      screen.session = session;
      screen.hasEnded = false;
      if (isFollowing) terminal.followOn(screen.notes);
      screen.notes = '';
      // A page that went away while it connected can't have ended it.
      void former?.end('user-disconnect');
      return session;
    },
  };
}
