import { expect, test } from 'vitest';
import type { ManagedSSHSession } from '#session/managed-session.ts';
import { selectActiveTerminalSession } from './select-active-terminal-session.ts';

const session = (id: string, facts: Partial<ManagedSSHSession>) =>
  ({ id, host: {}, purpose: 'terminal', status: 'connected', createdAt: 1, ...facts }) as ManagedSSHSession;

test('the terminal looked at last is the active one, then the newest', () => {
  const sessions = [
    session('failed', { status: 'failed', lastFocusedAt: 9 }),
    session('files', { purpose: 'sftp', lastFocusedAt: 9 }),
    session('not loaded', { host: null, lastFocusedAt: 9 }),
    session('older', { connectedAt: 3 }),
    session('newer', { createdAt: 4 }),
    session('seen', { lastFocusedAt: 2 }),
  ];
  expect(selectActiveTerminalSession(sessions)?.id).toBe('seen');
  expect(selectActiveTerminalSession(sessions.slice(0, -1))?.id).toBe('newer');
  expect(selectActiveTerminalSession(sessions.slice(0, 3))).toBeNull();
});
