import { i18n } from '#core/localization/i18n.ts';
import { normalizeLocale } from '#core/localization/locales.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';
import type { OpenHostCore } from './create-host-core.ts';
import { connectDirectly } from './direct-connection.ts';

type Task = () => Promise<'success' | 'failure'>;

const lookEveryMs = 60_000;

/** Runs the app's own logic in this process while no page is open. It is loaded when it is needed first. */
export function runBackgroundTasks(
  core: Pick<OpenHostCore, 'services' | 'facts' | 'listen' | 'backgroundTasks'>,
  hasPage: () => boolean,
  everyMs = lookEveryMs,
): () => void {
  let loading: Promise<Map<string, Task>> | null = null;
  const lastRuns = new Map<string, number>();

  async function load(): Promise<Map<string, Task>> {
    const tasks = new Map<string, Task>();
    const device = withoutPage({ defineBackgroundTask: (id, run) => void tasks.set(id, run) });
    installPlatform(createPlatform(connectDirectly(core as OpenHostCore), device));
    await i18n.changeLanguage(normalizeLocale(core.facts.get().locales[0]));
    const { defineCloudSyncBackgroundTask } = await import('#sync/schedule/background-sync.ts');
    defineCloudSyncBackgroundTask();
    return tasks;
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
      await (await loading).get(id)?.();
    }
  }

  const timer = setInterval(() => {
    look().catch((error) => console.error('A background task failed.', error));
  }, everyMs).unref();
  return () => clearInterval(timer);
}
