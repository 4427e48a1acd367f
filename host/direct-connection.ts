import type { HostConnection } from '../platform/host-connection.ts';
import type { HostCore } from './host-core.ts';

/** The host's services without a link, for tests and for background work. */
export function connectDirectly(core: HostCore): HostConnection {
  const services = core.services as unknown as Record<
    string,
    Record<string, (...args: unknown[]) => unknown>
  >;
  return {
    facts: core.facts,
    listen: core.listen,
    call: (async (service: string, name: string, args: unknown[]) => {
      const operation = services[service]?.[name];
      if (!operation) throw new Error(`This host has no ${service}.${name}.`);
      return operation.apply(services[service], args);
    }) as HostConnection['call'],
  };
}
