import { useEffect, useState } from 'react';
import { translateError } from '../core/errors/translate-error.ts';
import type { Host } from '../core/hosts/host.ts';
import { listHostGroups } from '../core/hosts/host-group-store.ts';
import type { HostGroup } from '../core/hosts/host-group-tree.ts';
import { listHosts } from '../core/hosts/host-store.ts';
import {
  subscribeCloudSyncDataApplied,
  subscribeLocalDataChanges,
} from '../core/local-data/local-change-events.ts';
import { useFocusEffect } from '../ui/navigation/screen.tsx';

export interface HostAssets {
  hosts: readonly Host[];
  hostGroups: readonly HostGroup[];
  /** Stays true when a later load fails: the last good lists are still there. */
  hasData: boolean;
  error: string | null;
}

/** The saved hosts and their groups, kept fresh while the screen lives. */
export function useHostAssets(): HostAssets & { retry: () => void } {
  const [assets, setAssets] = useState<HostAssets>({
    hosts: [],
    hostGroups: [],
    hasData: false,
    error: null,
  });
  const [load] = useState(() =>
    oneAtATime(async () => {
      try {
        const [hosts, hostGroups] = await Promise.all([listHosts(), listHostGroups()]);
        setAssets({ hosts, hostGroups, hasData: true, error: null });
      } catch (error) {
        setAssets((last) => ({ ...last, error: translateError(error) }));
      }
    }),
  );

  useFocusEffect(load);
  useEffect(() => {
    const unlisten = [subscribeLocalDataChanges(load), subscribeCloudSyncDataApplied(load)];
    return () => {
      for (const end of unlisten) end();
    };
  }, [load]);

  return { ...assets, retry: load };
}

/** A change that comes while a load runs may be missing from it: the work is then done once more. */
function oneAtATime(work: () => Promise<void>): () => void {
  let isRunning = false;
  let isWanted = false;
  const run = async () => {
    isRunning = true;
    while (isWanted) {
      isWanted = false;
      await work();
    }
    isRunning = false;
  };
  return () => {
    isWanted = true;
    if (!isRunning) void run();
  };
}
