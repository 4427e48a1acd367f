import type { HostServices } from '#contract/host-services.ts';
import type { HostConnection } from './host-connection.ts';

/** The named operations of a service as functions. */
export function hostCalls<
  Service extends keyof HostServices,
  Name extends keyof HostServices[Service] & string,
>(connection: HostConnection, service: Service, names: Name[]): Pick<HostServices[Service], Name> {
  const call = connection.call as (service: Service, name: Name, args: unknown[]) => Promise<unknown>;
  return Object.fromEntries(
    names.map((name) => [name, (...args: unknown[]) => call(service, name, args)]),
  ) as unknown as Pick<HostServices[Service], Name>;
}
