import { translateError } from '#core/errors/translate-error.ts';
import { saveDetectedHostOS } from '#core/hosts/detected-os.ts';
import type { NativeSSHClient } from './engine-client/ssh-client.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import { recordRecentConnection } from './record-recent-connection.ts';
import type { SessionStore } from './session-store.ts';
import { getTerminalPreferences } from './terminal-preferences/terminal-preferences-store.host.ts';

/** Keeps which saved hosts the user has opened terminals to, and what system was found there. */
export function rememberConnections(sessions: SessionStore, client: NativeSSHClient): void {
  sessions.follow(({ now, before }) => {
    if (!now?.host || now.zorvaneTarget || !isTerminal(now) || (before && isTerminal(before))) return;
    recordRecentConnection(now.host).catch((error) =>
      console.warn('[SessionManager] Failed to save session history', translateError(error)),
    );
    detectHostOS(now).catch((error) => {
      // A session that is already over can't be asked.
      if (sessions.get(now.id)?.nativeSessionId !== now.nativeSessionId) return;
      console.warn('[SessionManager] Failed to detect host OS', translateError(error));
    });
  });

  async function detectHostOS({ host, protocol, nativeSessionId }: ManagedSSHSession): Promise<void> {
    const known = host?.detectedOS?.trim();
    // A known system without a logo may still get one.
    if (!host || !nativeSessionId || protocol !== 'ssh' || (known && host.logo?.trim())) return;
    // A restricted shell would take the question for a command of its own.
    if (host.restrictedShell || !(await getTerminalPreferences()).autoDetectOS) return;
    const updated = await saveDetectedHostOS(host.id, known || (await client.detectOS(nativeSessionId)));
    if (!updated) return;
    const { detectedOS, logo } = updated;
    for (const session of sessions.list()) {
      if (session.hostId !== host.id || !session.host) continue;
      // All else stays as it was when the session was opened.
      sessions.update(session.id, { host: { ...session.host, detectedOS, logo } });
    }
  }
}

const isTerminal = ({ purpose, status }: ManagedSSHSession): boolean =>
  purpose === 'terminal' && status === 'connected';
