import { hostSessions } from '#session/host-sessions.ts';

export const listTmuxSessions = hostSessions.listTmuxSessions;
export const attachTmuxSession = hostSessions.attachTmuxSession;
export const exitTmuxSession = hostSessions.exitTmuxSession;
export const scrollTmux = hostSessions.scrollTmux;
export const createTmuxSession = hostSessions.createTmuxSession;
export const renameTmuxSession = hostSessions.renameTmuxSession;
export const killTmuxSession = hostSessions.killTmuxSession;
