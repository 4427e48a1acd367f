import type { HostFacts } from '#contract/platform/device.ts';

/** The facts that differ; null when none does. */
export function changedFacts(known: HostFacts, current: Partial<HostFacts>): Partial<HostFacts> | null {
  const changes = Object.entries(current).filter(
    ([name, fact]) => JSON.stringify(fact) !== JSON.stringify(known[name as keyof HostFacts]),
  );
  return changes.length ? Object.fromEntries(changes) : null;
}
