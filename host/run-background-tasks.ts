import { backgroundTasks, installAppLogic } from './app-logic.ts';
import type { OpenHostCore } from './create-host-core.ts';

const lookEveryMs = 60_000;

/** Runs the app's own logic in this process while no page is open. It is loaded when it is needed first. */
export function runBackgroundTasks(
  core: Pick<OpenHostCore, 'services' | 'facts' | 'listen' | 'backgroundTasks'>,
  hasPage: () => boolean,
  everyMs = lookEveryMs,
): () => void {
  let loading: Promise<void> | null = null;
  const lastRuns = new Map<string, number>();

  async function load(): Promise<void> {
    await installAppLogic(core);
    const { defineCloudSyncBackgroundTask } = await import('#sync/schedule/background-sync.ts');
    defineCloudSyncBackgroundTask();
  }

  async function look(): Promise<void> {
    for (const [id, { minimumIntervalMinutes }] of core.backgroundTasks) {
      const isDue =
        performance.now() - (lastRuns.get(id) ?? Number.NEGATIVE_INFINITY) >= minimumIntervalMinutes * 60_000;
      if (hasPage() || !isDue) continue;
      lastRuns.set(id, performance.now());
      loading ??= load().catch((error) => {
        loading = null;
        throw error;
      });
      await loading;
      await backgroundTasks.get(id)?.();
    }
  }

  const timer = setInterval(() => {
    look().catch((error) => console.error('A background task failed.', error));
  }, everyMs).unref();
  return () => clearInterval(timer);
}
