import { useEffect, useMemo, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { type HostSummary, listHostSummaries } from '#core/hosts/host-summaries.host.ts';
import { findCircularHosts } from './jump-route.ts';

export interface JumpHosts {
  /** Every other SSH host; null until they are loaded. */
  hosts: readonly HostSummary[] | null;
  circularIds: ReadonlySet<string>;
  /** Those that a route may hold. */
  allowedIds: ReadonlySet<string> | null;
  error: string | null;
}

/** The hosts over which the target could be reached. They load when they are first wanted: there may be thousands. */
export function useJumpHosts(
  targetId: string | undefined,
  isWanted: boolean,
): JumpHosts & { load: () => void } {
  const [hosts, setHosts] = useState<readonly HostSummary[] | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isAsked, setIsAsked] = useState(false);
  const isNeeded = isWanted || isAsked;

  useEffect(() => {
    if (!isNeeded) return;
    listHostSummaries().then(
      (all) =>
        setHosts(
          all
            .filter(({ id, protocol }) => protocol === 'ssh' && id !== targetId)
            .toSorted((one, two) => one.name.localeCompare(two.name, undefined, { numeric: true })),
        ),
      (reason) => setError(translateError(reason)),
    );
  }, [isNeeded, targetId]);

  const checked = useMemo(() => {
    const circularIds = findCircularHosts(hosts ?? [], targetId);
    const allowed = hosts?.filter(({ id }) => !circularIds.has(id)).map(({ id }) => id);
    return { circularIds, allowedIds: allowed ? new Set(allowed) : null };
  }, [hosts, targetId]);
  return { hosts, error, ...checked, load: () => setIsAsked(true) };
}
