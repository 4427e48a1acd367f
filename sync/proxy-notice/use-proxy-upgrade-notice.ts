import { useEffect, useState } from 'react';
import { subscribeCloudSyncConfigChanges } from '#core/cloud-sync/cloud-sync-changes.ts';
import {
  subscribeCloudSyncDataApplied,
  subscribeLocalDataChanges,
} from '#core/local-data/local-change-events.ts';
import { listNetworkProxies } from '#core/network-proxies/network-proxy-store.host.ts';
import { readScreenValue, writeScreenValue } from '#core/screen-values.host.ts';
import { platform } from '#platform/platform.ts';
import { isCloudSyncConfigured } from '#sync/sync-commands.host.ts';
import { useSaving } from '#ui/form/use-saving.ts';

const acknowledgementKey = 'network_proxy_v2_upgrade_notice_acknowledged';

/** Visible from the first network proxy that other devices get too until the user has confirmed it, once for good. */
export function useProxyUpgradeNotice() {
  /** Null until it has been read. */
  const [isAcknowledged, setIsAcknowledged] = useState<boolean | null>(null);
  const [isConcerned, setIsConcerned] = useState(false);
  const { saving, message, save } = useSaving();

  useEffect(() => {
    readScreenValue(acknowledgementKey)
      .then((isStored) => setIsAcknowledged(isStored === true))
      .catch((error) => console.error('[network-proxy-notice] failed to load acknowledgement', error));
  }, []);

  useEffect(() => {
    if (isAcknowledged !== false) return;
    const { appState } = platform();
    const check = async () => {
      if (appState.get() !== 'active') return;
      try {
        const isSynced = (await isCloudSyncConfigured()) && (await listNetworkProxies()).length > 0;
        if (isSynced && appState.get() === 'active') setIsConcerned(true);
      } catch (error) {
        console.error('[network-proxy-notice] failed to check configured proxies', error);
      }
    };
    void check();
    const subscriptions = [
      subscribeLocalDataChanges(check),
      subscribeCloudSyncDataApplied(check),
      subscribeCloudSyncConfigChanges(check),
      appState.listen(check),
    ];
    return () => {
      for (const end of subscriptions) end();
    };
  }, [isAcknowledged]);

  const confirm = () =>
    save(async () => {
      await writeScreenValue(acknowledgementKey, true);
      setIsAcknowledged(true);
    });
  // A check that ends just after the confirmation must not bring the notice back.
  return { visible: isConcerned && isAcknowledged === false, saving, message, confirm };
}
