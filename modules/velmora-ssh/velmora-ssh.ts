import type { Listenable } from '../../contract/listen.ts';
import type { DiagnosticsCalls } from '../../contract/ssh/diagnostics.ts';
import type { KeyCalls } from '../../contract/ssh/keys.ts';
import type { SessionCalls } from '../../contract/ssh/session.ts';
import type { VelmoraSSHEvents } from '../../contract/velmora-ssh.ts';
import { createDiagnosticsLog } from './diagnostics/diagnostics-log.ts';
import { createEventChannels } from './event-channels.ts';
import { createKeyCalls } from './keys/key-calls.ts';
import { createSessions } from './session.ts';
import { createSessionCalls } from './session-calls.ts';

/** The part of `VelmoraSSHModule` that is built. */
export interface VelmoraSSHEngine
  extends SessionCalls,
    KeyCalls,
    Omit<DiagnosticsCalls, 'reportStartupTelemetry'>,
    Listenable<VelmoraSSHEvents> {
  /** The page is gone: its sessions end, and everything that runs over them. */
  endSessions(): Promise<void>;
  close(): Promise<void>;
}

/** `folder` is the engine's own place for what it keeps. */
export function createVelmoraSSH(options: { folder: string }): VelmoraSSHEngine {
  const events = createEventChannels<VelmoraSSHEvents>();
  const sessions = createSessions(events);
  const sessionCalls = createSessionCalls(sessions, events);
  return {
    ...sessionCalls,
    ...createKeyCalls(),
    ...createDiagnosticsLog(options.folder),
    listen: events.listen,
    close: sessionCalls.endSessions,
  };
}
