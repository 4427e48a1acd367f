// One device of a user, as a process of its own: sync-device.ts FOLDER CLOCK_SHIFT BUILD. See sync-devices.ts.

import { flushCompileCache } from 'node:module';
import { i18n } from '#core/localization/i18n.ts';
import { createHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';

export interface DeviceOrder {
  id: number;
  /** From the top of the project, as in "#core/hosts/host-store.host.ts". */
  module: string;
  name: string;
  args: unknown[];
}

export interface DeviceAnswer {
  id: number;
  result?: unknown;
  error?: { name: string; message: string; stack?: string | undefined };
}

const [dataFolder = '', shift = '0', build = '{}'] = process.argv.slice(2);
const realNow = Date.now;
Date.now = () => realNow() + Number(shift);

const core = await createHostCore({ dataFolder, build: JSON.parse(build) });
installPlatform(createPlatform(connectDirectly(core), withoutPage()));
await i18n.changeLanguage('en-US');

/** Compiled once for all devices: most end by being killed. */
const kept = new Set<string>();

process.on('message', async ({ id, module, name, args }: DeviceOrder) => {
  const answer: DeviceAnswer = { id };
  try {
    const operations = await import(module);
    answer.result = await operations[name](...args);
  } catch (error) {
    const { name: kind, message, stack } = error as Error;
    answer.error = { name: kind, message, stack };
  }
  process.send?.(answer);
  if (!kept.has(module)) flushCompileCache();
  kept.add(module);
});
process.on('disconnect', () => process.exit());
process.send?.({ id: 0 });
flushCompileCache();
