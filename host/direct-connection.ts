import type { HostConnection } from '#platform/host-connection.ts';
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
    call: (async (service: string, name: string, args: unknown[], signal?: AbortSignal) => {
      const operations = Object.hasOwn(services, service) ? services[service] : undefined;
      const operation = name in Object.prototype ? undefined : operations?.[name];
      if (!operation) throw new Error(`This host has no ${service}.${name}.`);
      return operation.apply(operations, signal ? [...args, signal] : args);
    }) as HostConnection['call'],
  };
}
