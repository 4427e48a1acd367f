import { join } from 'node:path';
import type { HostServices } from '#contract/host-services.ts';
import { readJSONFile, writeJSONFile } from './files/json-file.ts';

type Registrations = Record<string, { minimumIntervalMinutes: number }>;

/** Keeps what the app wants run while no page is open. */
export async function openBackgroundTasks(dataFolder: string): Promise<HostServices['backgroundTasks']> {
  const file = join(dataFolder, 'background-tasks.json');
  const registrations = new Map(Object.entries((await readJSONFile<Registrations>(file)) ?? {}));
  const save = () => writeJSONFile(file, Object.fromEntries(registrations));
  return {
    // Nothing runs them yet, and the app must not promise it.
    isAvailable: async () => false,
    isRegistered: async (id) => registrations.has(id),
    async register(id, minimumIntervalMinutes) {
      registrations.set(id, { minimumIntervalMinutes });
      await save();
    },
    async unregister(id) {
      if (registrations.delete(id)) await save();
    },
  };
}
