import type { OpenHostCore } from './create-host-core.ts';

const lookEveryMs = 60_000;

/** Runs the app's own logic while no page is open. What a task needs is loaded when it is needed first. */
export function runBackgroundTasks(
  { logic, backgroundTasks }: Pick<OpenHostCore, 'logic' | 'backgroundTasks'>,
  hasPage: () => boolean,
  everyMs = lookEveryMs,
): () => void {
  const lastRuns = new Map<string, number>();

  async function look(): Promise<void> {
    for (const [id, { minimumIntervalMinutes }] of backgroundTasks) {
      const isDue =
        performance.now() - (lastRuns.get(id) ?? Number.NEGATIVE_INFINITY) >= minimumIntervalMinutes * 60_000;
      if (hasPage() || !isDue) continue;
      lastRuns.set(id, performance.now());
      await logic.start();
      const { defineCloudSyncBackgroundTask } = await import('#sync/schedule/background-sync.ts');
      defineCloudSyncBackgroundTask();
      await logic.backgroundTasks.get(id)?.();
    }
  }

  const timer = setInterval(() => {
    look().catch((error) => console.error('A background task failed.', error));
  }, everyMs).unref();
  return () => clearInterval(timer);
}
