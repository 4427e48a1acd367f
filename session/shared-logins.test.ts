/*
 * Checks with mocked connects that several sessions sharing a login make one attempt between them.
 * The tests call comeBack at the same time and count how often connect runs. A refusal must reach
 * all the waiting callers, while a success lets each of them connect for itself.
 */
import { expect, test, vi } from 'vitest';
import type { SSHHostConnection } from '#contract/ssh/connection.ts';
import { labHost } from '#lab/lab-engine.ts';
import { SSHAuthenticationError } from './engine-client/connect-errors.ts';
import { SharedLogins } from './shared-logins.ts';

const to = (hostId: string, changes: Partial<SSHHostConnection> = {}) =>
  ({ ...labHost(22, { hostId }), ...changes }) as SSHHostConnection;
const refusedBy = (hostId: string) =>
  new SSHAuthenticationError({ code: 'ssh_auth_failed', hostId, host: '', port: 22 });

test('a login that a server refuses is tried by one of the sessions that have it', async () => {
  const logins = new SharedLogins();
  const refusal = refusedBy('jump');
  const refuse = vi.fn().mockRejectedValue(refusal);
  // 'web' and 'db' share nothing but the login on 'jump', so the third call can only be held back
  // by the trial kept for that one.
  const over = (hostId: string) => to(hostId, { jumpHosts: [to('jump')] });
  const ends = await Promise.allSettled(
    [over('web'), over('web'), over('db')].map((config) => logins.comeBack(config, refuse)),
  );
  expect(ends).toEqual(Array(3).fill({ status: 'rejected', reason: refusal }));
  expect(refuse).toHaveBeenCalledOnce();

  // What that server has refused says nothing of others, nor of another login.
  const connect = vi.fn().mockResolvedValue('connected');
  // The refusal kept from before names 'jump', and comeBack throws it only where that matches the
  // server's own hostId.
  await logins.comeBack(to('web'), connect);
  await logins.comeBack(to('jump', { username: 'else' }), connect);
  expect(connect).toHaveBeenCalledTimes(2);
});

test('once a login is good, all others follow at once', async () => {
  const logins = new SharedLogins();
  const first = Promise.withResolvers<string>();
  // The first call gets the pending promise, later ones get 'other'.
  const connect = vi.fn().mockResolvedValue('other').mockReturnValueOnce(first.promise);
  const all = Promise.all([1, 2, 3].map(() => logins.comeBack(to('web'), connect)));
  await Promise.resolve();
  expect(connect).toHaveBeenCalledOnce();
  first.resolve('first');
  expect(await all).toEqual(['first', 'other', 'other']);
});
