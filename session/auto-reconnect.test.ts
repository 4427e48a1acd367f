/*
 * Checks the timing of reconnects against a real SessionStore and a fake clock. The `connect`
 * given here always fails, so each attempt leads to the next until the delays run out, and
 * `attempts` records the second of each. Tests change the session through `update`, as the user or
 * the network would, then move the clock and compare the times, the `willReconnect` flag and the
 * calls of `gaveUp`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startAutoReconnect, usualReconnectDelays } from './auto-reconnect.ts';
import { type ManagedSSHSession, noConnection } from './managed-session.ts';
import { SessionStore } from './session-store.ts';

let sessions: SessionStore;
let reconnect: ReturnType<typeof startAutoReconnect>;
/** When it was tried, in seconds after the loss. */
let attempts: number[];
let isWanted: () => Promise<boolean>;
let isLasting: boolean;
const gaveUp = vi.fn();

beforeEach(() => {
  // The clock starts at 0, so Date.now() / 1000 is the number of seconds since the test began.
  vi.useFakeTimers({ now: 0 });
  gaveUp.mockClear();
  attempts = [];
  isWanted = async () => true;
  isLasting = false;
  sessions = new SessionStore();
  reconnect = startAutoReconnect({
    sessions,
    async connect() {
      attempts.push(Date.now() / 1000);
      // The store's followers must see both steps: the change to 'failed' is what schedules the
      // next attempt.
      update({ ...noConnection, status: 'connecting' });
      update({ status: 'failed' });
    },
    // Wrapped, so that a test can still replace `isWanted` after the start.
    isWanted: () => isWanted(),
    gaveUp,
    delays: usualReconnectDelays,
    isLasting: () => isLasting,
  });
  sessions.add({ id: 's', ...noConnection, status: 'connected' } as ManagedSSHSession);
});
afterEach(() => void vi.useRealTimers());

const update = (changes: Partial<ManagedSSHSession>) => sessions.update('s', changes);
const lose = () => update({ status: 'disconnected', closeReason: 'transport-error' });
/**
 * The async variant also lets promises settle between timers, which is needed as each attempt
 * first awaits the setting.
 */
const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);
const question = { type: 'password' } as NonNullable<ManagedSSHSession['pendingAuthentication']>;

test('tries five times, each time waiting longer, and begins anew after a success', async () => {
  lose();
  await seconds(4);
  expect(sessions.get('s')).toMatchObject({ status: 'failed', willReconnect: true });
  await seconds(196);
  // Sums of the usual delays of 3, 8, 15, 25 and 25 seconds: 3, 3 + 8 = 11, 26, 51, 76.
  expect(attempts).toEqual([3, 11, 26, 51, 76]);
  expect(sessions.get('s')).toMatchObject({ status: 'failed', willReconnect: false });
  expect(gaveUp).toHaveBeenCalledOnce();
  update({ status: 'connected' });
  lose();
  await seconds(4);
  // The second loss came at 4 + 196 = 200 seconds, and the series began again with its delay of 3.
  expect(attempts.at(-1)).toBe(203);
});

test('one that is used unseen is tried every minute, until there is a connection', async () => {
  isLasting = true;
  lose();
  await seconds(77);
  expect(sessions.get('s')?.willReconnect).toBe(true);
  await seconds(120);
  // After the fifth attempt the lasting delay of 60 seconds applies: 76 + 60 = 136, then 196.
  expect(attempts).toEqual([3, 11, 26, 51, 76, 136, 196]);
  expect(gaveUp).not.toHaveBeenCalled();
});

test.each<[string, () => unknown, attempts: number]>([
  ['the user disconnects', () => update({ closeReason: 'user-disconnect' }), 0],
  ['the session is destroyed', () => sessions.remove('s'), 0],
  ['a question waits for the user', () => update({ status: 'failed', pendingAuthentication: question }), 0],
  ['the user declines the attempt', () => update({ status: 'disconnected', closeReason: 'declined' }), 0],
  ['the setting is switched off', () => (isWanted = async () => false), 0],
  ['the user connects', () => update({ status: 'connected', closeReason: null }), 0],
  ['the user tries in vain', () => [update({ status: 'connecting' }), update({ status: 'failed' })], 5],
])('while it waits, %s', async (_, change, count) => {
  lose();
  await seconds(1);
  change();
  await seconds(200);
  expect(attempts).toHaveLength(count);
  expect(sessions.get('s')?.willReconnect).not.toBe(true);
  expect(gaveUp).toHaveBeenCalledTimes(sessions.get('s')?.status === 'connected' ? 0 : 1);
});

test('tries at once when the network or the user is back, also after it has given up', async () => {
  lose();
  await seconds(4);
  reconnect.hurry();
  await seconds(100);
  // `hurry` at 4 seconds tries at once and starts a new series: 4 + 3 = 7, then 15, 30, 55 and 80.
  expect(attempts).toEqual([3, 4, 7, 15, 30, 55, 80]);
  reconnect.hurry();
  await seconds(1);
  // By then 4 + 100 seconds have passed and the series was exhausted, yet the session is
  // remembered and tried again.
  expect(attempts.at(-1)).toBe(104);

  update({ status: 'connected' });
  update({ status: 'disconnected', closeReason: 'user-disconnect' });
  reconnect.hurry();
  await seconds(100);
  // The seven attempts from above and the one at 104; `hurry` leaves alone what the user
  // disconnected.
  expect(attempts).toHaveLength(8);
});

test('a user who tries in vain still hears that another attempt follows', async () => {
  lose();
  await seconds(1);
  update({ ...noConnection, status: 'connecting' });
  update({ status: 'failed' });
  await seconds(0);
  expect(sessions.get('s')?.willReconnect).toBe(true);
});

test('what the user does while the setting is read stays done', async () => {
  const setting = Promise.withResolvers<boolean>();
  isWanted = () => setting.promise;
  lose();
  await seconds(0);
  update({ closeReason: 'user-disconnect' });
  await seconds(0);
  // The answer comes too late: the disconnect has removed the series, so `isStillWanted` returns
  // false although the setting is on.
  setting.resolve(true);
  await seconds(200);
  expect(attempts).toEqual([]);
});

test('a connection that the server ended stays ended', async () => {
  update({ status: 'disconnected', closeReason: 'remote-exit' });
  await seconds(200);
  expect(attempts).toEqual([]);
  // No series was running, so there was nothing to give up.
  expect(gaveUp).not.toHaveBeenCalled();
});
