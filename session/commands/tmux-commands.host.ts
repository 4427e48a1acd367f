import { order } from '#platform/order.ts';
import { hostSessions } from '#session/host-sessions.ts';

export const listTmuxSessions = hostSessions.listTmuxSessions;
export const attachTmuxSession = order(hostSessions.attachTmuxSession);
export const exitTmuxSession = order(hostSessions.exitTmuxSession);
export const scrollTmux = order(hostSessions.scrollTmux);
export const createTmuxSession = order(hostSessions.createTmuxSession);
export const renameTmuxSession = order(hostSessions.renameTmuxSession);
export const killTmuxSession = order(hostSessions.killTmuxSession);
