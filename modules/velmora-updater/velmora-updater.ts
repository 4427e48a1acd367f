import type { VelmoraUpdaterModule } from '#contract/velmora-updater.ts';
import { callInstaller, type InstalledPackage } from './installed-package.ts';

interface UpdaterOptions {
  /** Null: whoever installed the host updates it too, so nothing that installs packages is offered. */
  installed: InstalledPackage | null;
  buildNumber: string;
  locate(uri: string): Promise<string>;
}

export function createVelmoraUpdater({
  installed,
  buildNumber,
  locate,
}: UpdaterOptions): Pick<VelmoraUpdaterModule, 'getCurrentAppInfo'> & Partial<VelmoraUpdaterModule> {
  if (!installed) {
    return {
      getCurrentAppInfo: async () => ({
        distribution: 'managed',
        packageName: 'velmora',
        versionCode: Number(buildNumber),
      }),
    };
  }
  const { packageName, versionCode } = installed;
  return {
    getCurrentAppInfo: async () => ({ distribution: 'direct', packageName, versionCode }),
    async verifyApk(fileUri, expectedName, expectedCode, sha256) {
      const { verifyPackage } = await import('./verify-package.ts');
      const expected = { packageName: expectedName, versionCode: expectedCode };
      await verifyPackage(await locate(fileUri), expected, sha256);
    },
    canRequestPackageInstalls: () =>
      callInstaller(installed, 'can-install').then(
        () => true,
        () => false,
      ),
    openInstallPermissionSettings: () => callInstaller(installed, 'ask-permission'),
    installApk: (_, contentUri) => callInstaller(installed, 'install', contentUri),
  };
}
