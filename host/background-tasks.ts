import { join } from 'node:path';
import type { HostServices } from '#contract/host-services.ts';
import { readJSONFile, writeJSONFile } from './files/json-file.ts';

type Registrations = Record<string, { minimumIntervalMinutes: number }>;

export interface KeptBackgroundTasks {
  service: HostServices['backgroundTasks'];
  /** What the app wants run while no page is open, with the shortest time between two runs. */
  registrations: ReadonlyMap<string, { minimumIntervalMinutes: number }>;
}

export async function openBackgroundTasks(dataFolder: string): Promise<KeptBackgroundTasks> {
  const file = join(dataFolder, 'background-tasks.json');
  const registrations = new Map(Object.entries((await readJSONFile<Registrations>(file)) ?? {}));
  const save = () => writeJSONFile(file, Object.fromEntries(registrations));
  return {
    registrations,
    service: {
      isAvailable: async () => true,
      isRegistered: async (id) => registrations.has(id),
      async register(id, minimumIntervalMinutes) {
        registrations.set(id, { minimumIntervalMinutes });
        await save();
      },
      async unregister(id) {
        if (registrations.delete(id)) await save();
      },
    },
  };
}
