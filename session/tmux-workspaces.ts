import { type TmuxSession, type TmuxSessionList, tmuxSessionName } from '#contract/ssh/tmux.ts';
import type { ProgramScroll } from '#contract/terminal-view.ts';
import { AppError } from '#core/errors/app-error.ts';
import { getVelmoraNativeModule, listenToEngine } from './engine-client/engine.ts';
import { logged } from './engine-client/ssh-log.ts';
import type { ManagedSSHSession, SessionTarget } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

type NamedTmuxSession = Pick<TmuxSession, 'id' | 'name'>;

/** Every look at the list costs the server a few commands. In milliseconds. */
const listLifetime = 3000;

const shell: SessionTarget = { kind: 'shell' };

/** The tmux sessions of the servers, and which of them the app's terminals show. */
export function createTmuxWorkspaces(sessions: SessionStore) {
  /** By connection, as each terminal has its own place in the list. */
  const lists = new Map<string, { hostId: string; list: Promise<TmuxSessionList>; receivedAt?: number }>();

  sessions.follow(({ now, before }) => {
    if (!before?.nativeSessionId || before.nativeSessionId === now?.nativeSessionId) return;
    lists.delete(before.nativeSessionId);
    // The other terminals would still see this one attached.
    if (before.target.kind === 'tmux') invalidateTmuxSessions(before.hostId);
  });

  listenToEngine('onTmuxLeft', ({ sessionId: connectionId }) => {
    const session = sessions.findConnected(connectionId);
    if (session?.target.kind !== 'tmux') return;
    sessions.update(session.id, { target: shell });
    invalidateTmuxSessions(session.hostId);
  });

  /** Users also attach and detach by typing. */
  function followList({ id, target }: ManagedSSHSession, { currentSession }: TmuxSessionList): void {
    const shown = target.kind === 'tmux' ? target.remoteSessionName : undefined;
    if (currentSession === shown) return;
    const now: SessionTarget = currentSession ? { kind: 'tmux', remoteSessionName: currentSession } : shell;
    sessions.update(id, { target: now });
  }

  function invalidateTmuxSessions(hostId: string): void {
    for (const [connectionId, cached] of lists) if (cached.hostId === hostId) lists.delete(connectionId);
  }

  /** Runs a change, and fails when the connection has meanwhile become another one. */
  async function switchTo(
    sessionId: string,
    target: SessionTarget,
    change: (connectionId: string) => Promise<void>,
    failure: string,
  ): Promise<void> {
    const connectionId = sessions.requireConnectedSSHSession(sessionId);
    await change(connectionId).catch((error) => {
      if (sessions.get(sessionId)) throw error;
    });
    const session = sessions.get(sessionId);
    // Who has closed it meanwhile wants to hear no more of it.
    if (!session) return;
    if (session.nativeSessionId !== connectionId) throw new Error(failure);
    sessions.update(sessionId, { target });
    invalidateTmuxSessions(session.hostId);
  }

  /** For the terminals of a host that show this tmux session. */
  function retarget(hostId: string, name: string, target: SessionTarget): void {
    const shows = (session: ManagedSSHSession) =>
      session.hostId === hostId &&
      session.target.kind === 'tmux' &&
      session.target.remoteSessionName === name;
    for (const { id } of sessions.list().filter(shows)) sessions.update(id, { target });
  }

  const hostOf = (sessionId: string) => sessions.get(sessionId)?.hostId ?? '';

  return {
    invalidateTmuxSessions,

    /** May be a few seconds old. `force` asks the server again. */
    async listTmuxSessions(
      sessionId: string,
      { force = false }: { force?: boolean } = {},
    ): Promise<TmuxSessionList> {
      const session = sessions.get(sessionId);
      if (!session) throw new Error('SSH session was not found.');
      const connectionId = sessions.requireConnectedSSHSession(sessionId);
      const cached = lists.get(connectionId);
      const isRunning = cached && cached.receivedAt === undefined;
      const isFresh =
        cached?.receivedAt !== undefined && performance.now() - cached.receivedAt < listLifetime;
      if (cached && (isRunning || (isFresh && !force))) return cached.list;

      const asked: NonNullable<typeof cached> = {
        hostId: session.hostId,
        list: logged('tmux:list:failed', () => getVelmoraNativeModule().listTmuxSessions(connectionId)),
      };
      lists.set(connectionId, asked);
      try {
        const list = await asked.list;
        asked.receivedAt = performance.now();
        const shown = sessions.get(sessionId);
        // A list that was asked for before a change doesn't know of it.
        if (shown && lists.get(connectionId) === asked) followList(shown, list);
        return list;
      } catch (error) {
        if (lists.get(connectionId) === asked) lists.delete(connectionId);
        throw error;
      }
    },

    /** The terminal shows the tmux session; its shell waits behind it. */
    attachTmuxSession: (sessionId: string, { id, name }: NamedTmuxSession): Promise<void> =>
      switchTo(
        sessionId,
        { kind: 'tmux', remoteSessionName: name },
        (connectionId) =>
          logged('tmux:attach:failed', () => getVelmoraNativeModule().attachTmuxSession(connectionId, id)),
        'SSH session changed while switching tmux workspace.',
      ),

    /** Back to the shell. Does nothing while there is no connection. */
    async exitTmuxSession(sessionId: string): Promise<void> {
      if (!sessions.get(sessionId)?.nativeSessionId) return;
      const failure = 'SSH session changed while leaving tmux workspace.';
      const detach = (connectionId: string) =>
        logged('tmux:detach:failed', () => getVelmoraNativeModule().detachTmuxSession(connectionId));
      await switchTo(sessionId, shell, detach, failure);
    },

    /** False when the terminal shows something else. */
    async scrollTmux(sessionId: string, scroll: ProgramScroll): Promise<boolean> {
      const connectionId = sessions.get(sessionId)?.nativeSessionId;
      return connectionId ? getVelmoraNativeModule().scrollTmux(connectionId, scroll) : false;
    },

    /** Doesn't attach. */
    async createTmuxSession(sessionId: string, name: string): Promise<void> {
      const hostId = hostOf(sessionId);
      const connectionId = sessions.requireConnectedSSHSession(sessionId);
      const checked = checkedName(name);
      await logged('tmux:create:failed', () =>
        getVelmoraNativeModule().createTmuxSession(connectionId, checked),
      );
      invalidateTmuxSessions(hostId);
    },

    async renameTmuxSession(
      sessionId: string,
      { id, name }: NamedTmuxSession,
      newName: string,
    ): Promise<void> {
      const hostId = hostOf(sessionId);
      const checked = checkedName(newName);
      const connectionId = sessions.requireConnectedSSHSession(sessionId);
      await logged('tmux:rename:failed', () =>
        getVelmoraNativeModule().renameTmuxSession(connectionId, id, checked),
      );
      invalidateTmuxSessions(hostId);
      retarget(hostId, name, { kind: 'tmux', remoteSessionName: checked });
    },

    async killTmuxSession(sessionId: string, { id, name }: NamedTmuxSession): Promise<void> {
      const hostId = hostOf(sessionId);
      const connectionId = sessions.requireConnectedSSHSession(sessionId);
      await logged('tmux:kill:failed', () => getVelmoraNativeModule().killTmuxSession(connectionId, id));
      invalidateTmuxSessions(hostId);
      retarget(hostId, name, shell);
    },
  };
}

function checkedName(text: string): string {
  const name = text.trim();
  if (!tmuxSessionName.test(name)) throw new AppError('errors:ssh.sessionName');
  return name;
}
