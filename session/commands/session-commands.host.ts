import { AppError } from '#core/errors/app-error.ts';
import { resolveHostAuthentication } from '#core/hosts/host-authentication.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { readUnchanged } from '#core/local-data/local-data-queue.ts';
import { order } from '#platform/order.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';
import { hostSessions } from '#session/host-sessions.ts';
import { untilKept } from '#session/keep-running.ts';
import { leadsToHost } from '#session/leads-to-host.ts';
import type { WantedSession } from '#session/managed-session.ts';

// What a page has done with sessions. How it goes stands in their records.

/** The page has chosen the id, so that it can show the session at once. */
export async function openSession(id: string, wanted: WantedSession): Promise<void> {
  hostSessions.begin(id, wanted);
  await untilKept();
}

export async function closeSession(id: string): Promise<void> {
  await hostSessions.close(id);
  await untilKept();
}

/** Connects it unless it lives by now. `followsHost`: the user himself wants it, also where its host is by now. */
export const resume = (id: string, options?: { followsHost: boolean }): Promise<void> =>
  hostSessions.resume(id, options);
export const resize = (id: string, cols: number, rows: number): Promise<void> =>
  hostSessions.resize(id, cols, rows);
export const decline = (id: string): Promise<void> => hostSessions.decline(id);
/** A screen shows the session. */
export const markFocused = async (id: string): Promise<void> => hostSessions.markFocused(id);
/** For lost connections, once there is new hope. */
export const reconnectNow = async (): Promise<void> => hostSessions.reconnectNow();

export const acceptHostKey = hostSessions.acceptHostKey.bind(hostSessions);
export const submitUsername = hostSessions.submitUsername.bind(hostSessions);
export const submitPassword = hostSessions.submitPassword.bind(hostSessions);
export const submitPrivateKeyPassphrase = hostSessions.submitPrivateKeyPassphrase.bind(hostSessions);
export const submitKeyboardInteractive = hostSessions.submitKeyboardInteractive.bind(hostSessions);

/** Asked just before it is typed. */
export const hasSavedPassword = order(async (id: string) => (await savedPassword(id)) !== '');

/** For a program that asks for it, on this connection: a new shell would show it. The page never sees it. */
export const typeSavedPassword = order(async (id: string, connectionId: string): Promise<void> => {
  await getVelmoraNativeModule().write(connectionId, await savedPassword(id));
});

/** Another page begins. Only the file browsers that it shows are retained once more. */
export const beginPage = async (): Promise<void> => hostSessions.leaveSFTPSessions();

/** No save comes between host and password, which may be another server's. */
const savedPassword = (id: string): Promise<string> =>
  readUnchanged(async () => {
    const session = hostSessions.getSession(id);
    if (!session?.host) return '';
    const { host } = session;
    const saved = await getHost(host.id);
    if (saved && !leadsToHost(session, saved)) throw new AppError('terminalDock:passwordOfOtherServer');
    const { authType, password = '' } = await resolveHostAuthentication(host);
    return authType === 'password' ? password : '';
  });
