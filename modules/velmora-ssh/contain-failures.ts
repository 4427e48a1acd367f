import { AsyncLocalStorage } from 'node:async_hooks';

type Fail = (error: Error) => void;

const current = new AsyncLocalStorage<{ fail: Fail }>();

/**
 * Runs work so that whatever later goes wrong in its sockets, timers and promises, without being caught anywhere, ends
 * this work only. `fail` may be replaced once there is more to end.
 */
export function containFailures<Result>(fail: Fail, work: (owner: { fail: Fail }) => Result): Result {
  const owner = { fail };
  return current.run(owner, () => work(owner));
}

/** For the process's "uncaughtException". */
export function endWorkBehind(error: Error): void {
  current.getStore()?.fail(error);
}
