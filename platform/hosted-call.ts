import type { HostConnection } from './host-connection.ts';
import { orderable } from './order.ts';

let host: Pick<HostConnection, 'call'> | null = null;

/** Called once by a page, before it uses anything of the app's logic. */
export function sendHostedCallsTo(connection: Pick<HostConnection, 'call'>): void {
  host = connection;
}

/** What the page's build puts in the place of a function whose module runs in the host. A signal comes last. */
export const hostedCall = (module: string, name: string) =>
  orderable((isOrder) => async (...given: unknown[]): Promise<unknown> => {
    if (!host) throw new Error(`${name} was called before there was a host.`);
    const signal = given.at(-1) instanceof AbortSignal ? (given.pop() as AbortSignal) : undefined;
    // JSON would make null of one that is left out, and its default would no longer apply.
    const args = given.map((argument): [unknown?] => (argument === undefined ? [] : [argument]));
    return host.call('logic', 'call', [module, name, args], signal, isOrder);
  });
