// What a simulated device runs: see simulated-devices.ts.
/// <reference types="vite/types/importMeta.d.ts" />

import { i18n } from '#core/localization/i18n.ts';
import { createHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import type { SyncDeviceOptions } from '#lab/sync-devices.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';

type Operations = Record<string, (...args: unknown[]) => unknown>;

const modules = import.meta.glob<Operations>([
  '/{ai/settings,core/*,session/bastion,session/terminal-preferences,sync/engine}/*.ts',
  '/lab/simulation/{change-library,old-client}.ts',
  '/sync/remote/sync-crypto.ts',
  '/sync/snapshot/export-sync-data.ts',
  '!/**/*.test.ts',
]);

export async function start(dataFolder: string, build: SyncDeviceOptions['build'] = {}): Promise<void> {
  const core = await createHostCore({ dataFolder, build });
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));
  await i18n.changeLanguage('en-US');
}

export async function call(module: string, name: string, args: unknown[]): Promise<unknown> {
  const operations = await modules[module.replace('#', '/')]?.();
  return operations?.[name]?.(...args);
}
