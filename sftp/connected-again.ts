import type { ManagedSSHSession } from '#session/managed-session.ts';
import { sshSessionManager } from '#session/session-manager.ts';

/** Brings a lost connection back now, whatever the app would do by itself later. A question waits for the user. */
export async function connectedAgain(sessionId: string): Promise<void> {
  const find = () => sshSessionManager.getSession(sessionId);
  if (isDown(find())) await sshSessionManager.retry(sessionId);
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const check = () => {
    const session = find();
    if (session?.status === 'connected') resolve();
    else if (isDown(session)) reject(new Error(session?.error ?? 'SSH session is not connected.'));
  };
  const unlisten = sshSessionManager.subscribeStore(check);
  check();
  await promise.finally(unlisten);
}

const isDown = (session: ManagedSSHSession | null): boolean =>
  !session ||
  ((session.status === 'failed' || session.status === 'disconnected') &&
    !session.pendingHostKey &&
    !session.pendingAuthentication);
