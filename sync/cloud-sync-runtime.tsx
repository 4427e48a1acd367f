import { useEffect } from 'react';

/** The first screen comes first: nothing of sync is loaded before. */
const startAfterMs = 1500;

/** Keeps the library in step with the cloud while the app is open. */
export function CloudSyncRuntime() {
  useEffect(() => {
    const end = new AbortController();
    const timer = setTimeout(async () => {
      const { startCloudSyncSchedule } = await import('./schedule/cloud-sync-schedule.ts');
      if (!end.signal.aborted) end.signal.addEventListener('abort', startCloudSyncSchedule(0));
    }, startAfterMs);
    return () => {
      clearTimeout(timer);
      end.abort();
    };
  }, []);
  return null;
}
