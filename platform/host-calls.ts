import type { HostServices } from '#contract/host-services.ts';
import type { HostConnection } from './host-connection.ts';
import { orderable } from './order.ts';

/** The named operations of a service as functions. */
export function hostCalls<
  Service extends keyof HostServices,
  Name extends keyof HostServices[Service] & string,
>(connection: HostConnection, service: Service, names: Name[]): Pick<HostServices[Service], Name> {
  const call = connection.call as (...call: unknown[]) => Promise<unknown>;
  const callOf = (name: Name) =>
    orderable(
      (isOrder) =>
        (...args: unknown[]) =>
          call(service, name, args, undefined, isOrder),
    );
  return Object.fromEntries(names.map((name) => [name, callOf(name)])) as unknown as Pick<
    HostServices[Service],
    Name
  >;
}
