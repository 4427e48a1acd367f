import { i18n } from '#core/localization/i18n.ts';
import { normalizeLocale } from '#core/localization/locales.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { hasPlatform, installPlatform } from '#platform/platform.ts';
import { connectDirectly } from './direct-connection.ts';
import type { HostCore } from './host-core.ts';

export type BackgroundTask = () => Promise<'success' | 'failure'>;

/** What the app's logic has defined for times without a page. */
export const backgroundTasks = new Map<string, BackgroundTask>();

let installing: Promise<void> | null = null;

/** Lets the app's own logic run in this process, with its stores. A test may play the page here, and has done it. */
export function installAppLogic(core: Pick<HostCore, 'services' | 'facts' | 'listen'>): Promise<void> {
  installing ??= install(core);
  return installing;
}

async function install(core: Pick<HostCore, 'services' | 'facts' | 'listen'>): Promise<void> {
  if (hasPlatform()) return;
  const device = withoutPage({ defineBackgroundTask: (id, run) => void backgroundTasks.set(id, run) });
  installPlatform(createPlatform(connectDirectly(core as HostCore), device));
  await i18n.changeLanguage(normalizeLocale(core.facts.get().locales[0]));
}
