import { expect, test, vi } from 'vitest';
import { newSession } from './managed-session.ts';
import { SessionStore } from './session-store.ts';

test('sessions keep their order when the clock is set back', () => {
  vi.useFakeTimers({ now: 5_000_000 });
  const sessions = new SessionStore();
  const open = (id: string) =>
    sessions.add(newSession(id, { hostId: id, purpose: 'terminal', protocol: 'ssh' }, sessions.nextMoment()));
  open('first');
  sessions.update('first', { lastFocusedAt: sessions.nextMoment() });
  vi.setSystemTime(0);
  open('second');
  expect(sessions.list().map(({ id }) => id)).toEqual(['second', 'first']);
  const { createdAt = 0 } = sessions.get('second') ?? {};
  expect(createdAt).toBeGreaterThan(sessions.get('first')?.lastFocusedAt ?? 0);
  vi.useRealTimers();
});
