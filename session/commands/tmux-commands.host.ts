import type { TmuxSession, TmuxSessionList } from '#contract/ssh/tmux.ts';
import type { ProgramScroll } from '#contract/terminal-view.ts';
import { hostSessions } from '#session/host-sessions.ts';

type NamedTmuxSession = Pick<TmuxSession, 'id' | 'name'>;

export const listTmuxSessions = (id: string, options?: { force?: boolean }): Promise<TmuxSessionList> =>
  hostSessions.listTmuxSessions(id, options);
export const attachTmuxSession = (id: string, session: NamedTmuxSession): Promise<void> =>
  hostSessions.attachTmuxSession(id, session);
export const exitTmuxSession = (id: string): Promise<void> => hostSessions.exitTmuxSession(id);
export const scrollTmux = (id: string, scroll: ProgramScroll): Promise<boolean> =>
  hostSessions.scrollTmux(id, scroll);
export const createTmuxSession = (id: string, name: string): Promise<void> =>
  hostSessions.createTmuxSession(id, name);
export const renameTmuxSession = (id: string, session: NamedTmuxSession, name: string): Promise<void> =>
  hostSessions.renameTmuxSession(id, session, name);
export const killTmuxSession = (id: string, session: NamedTmuxSession): Promise<void> =>
  hostSessions.killTmuxSession(id, session);
