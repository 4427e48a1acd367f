import type { HostSummary } from '#core/hosts/host-summaries.host.ts';

/** Hosts whose own way leads over the target, or in a circle: over them it could never be reached. */
export function findCircularHosts(hosts: readonly HostSummary[], targetId: string | undefined): Set<string> {
  const byId = new Map(hosts.map((host) => [host.id, host]));
  const isCircular = new Map<string, boolean>();
  const visit = (id: string): boolean => {
    if (id === targetId) return true;
    const known = isCircular.get(id);
    if (known !== undefined) return known;
    // Met again before it is settled, it lies on a circle.
    isCircular.set(id, true);
    const host = byId.get(id);
    const result = host?.connectMode === 'jump' && (host.jumpHostIds ?? []).some(visit);
    isCircular.set(id, result);
    return result;
  };
  return new Set(hosts.filter(({ id }) => visit(id)).map(({ id }) => id));
}

/** Changes places with the neighbour above (-1) or below (1). */
export function moveJumpHostId(ids: readonly string[], index: number, step: -1 | 1): string[] {
  const moved = [...ids];
  const [id] = moved.splice(index, 1);
  if (id !== undefined) moved.splice(index + step, 0, id);
  return moved;
}
