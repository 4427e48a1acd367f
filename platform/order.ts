type Operation = (...args: never[]) => unknown;

/** In milliseconds: so old, an order is wanted no more. */
export const orderPatience = 10_000;

/** Where the clock was set meanwhile, nobody knows: to ask again is better than to do it too late. */
export const isOld = (since: number): boolean => Math.abs(Date.now() - since) >= orderPatience;

const orders = new WeakMap<Operation, Operation>();

/**
 * The same call, for what changes something on a server as soon as it arrives there, or leads to a question. Who gives an
 * order means now: when the page can't hand it to its host within seconds, it rejects with "order_lapsed" and is never
 * carried out. Any other call waits for the host, however long that takes, which is right for reading and for texts that are
 * to be saved.
 */
export function order<Call extends Operation>(call: Call): Call {
  // Within the host there is no way on which it could get old.
  return (orders.get(call) as Call | undefined) ?? call;
}

/** A call over the link, of which `order` can make one. */
export function orderable<Call extends Operation>(create: (isOrder: boolean) => Call): Call {
  const call = create(false);
  orders.set(call, create(true));
  return call;
}
