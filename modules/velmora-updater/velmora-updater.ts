import type { VelmoraUpdaterModule } from '#contract/velmora-updater.ts';

/** Whoever installed the host updates it too, so the rest of the module, which installs packages, is not offered. */
export function createVelmoraUpdater(build: {
  buildNumber: string;
}): Pick<VelmoraUpdaterModule, 'getCurrentAppInfo'> {
  return {
    getCurrentAppInfo: async () => ({
      distribution: 'managed',
      packageName: 'velmora',
      versionCode: Number(build.buildNumber),
    }),
  };
}
