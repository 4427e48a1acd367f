// Turns a release into an installed app. Loaded when an update is wanted.

import type { FileFacts } from '#contract/platform/files.ts';
import { safeLocalName } from '#contract/safe-local-name.ts';
import type { VelmoraUpdaterModule } from '#contract/velmora-updater.ts';
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';
import type { AndroidRelease } from './check-for-update.ts';
import type { AndroidPackage } from './release-manifest.ts';
import { assertTrustedDownloadURL } from './update-address.ts';

export interface AndroidUpdateProgress {
  /** From 0 to 1. */
  fraction: number;
  bytesWritten: number;
  totalBytes: number;
}

export interface PreparedAndroidUpdate {
  release: AndroidRelease;
  fileUri: string;
}

interface PrepareOptions {
  onPhase?: (phase: 'downloading' | 'verifying') => void;
  onProgress?: (progress: AndroidUpdateProgress) => void;
  signal?: AbortSignal;
}

/** The user has given up: nothing needs to be said. */
export class AndroidUpdateCancelledError extends Error {
  override name = 'AndroidUpdateCancelledError';

  constructor() {
    super('Android update download cancelled');
  }
}

/** Downloads the package and makes sure that it is the one that the release names. */
export async function prepareAndroidUpdate(
  release: AndroidRelease,
  { onPhase, onProgress, signal }: PrepareOptions = {},
): Promise<PreparedAndroidUpdate> {
  const { apk, packageName, versionCode } = release;
  assertTrustedDownloadURL(apk.url);
  const { files } = platform();
  const fileUri = await makeRoom(release);

  onPhase?.('downloading');
  onProgress?.({ fraction: 0, bytesWritten: 0, totalBytes: apk.size });
  await download(apk, fileUri, signal, ({ written, expected }) => {
    const totalBytes = expected > 0 ? expected : apk.size;
    onProgress?.({ fraction: Math.min(1, written / totalBytes), bytesWritten: written, totalBytes });
  });

  try {
    const file: FileFacts | null = await files.inspect(fileUri);
    if (file?.size !== apk.size) throw new AppError('errors:update.sizeMismatch');
    onProgress?.({ fraction: 1, bytesWritten: file.size, totalBytes: apk.size });
    onPhase?.('verifying');
    await updater().verifyApk(fileUri, packageName, versionCode, apk.sha256);
    if (signal?.aborted) throw new AndroidUpdateCancelledError();
  } catch (error) {
    await files.delete(fileUri);
    throw error;
  }
  return { release, fileUri };
}

/** "permission-required": the system's page for it is open, and the package waits for the next try. */
export async function installPreparedAndroidUpdate({
  release: { packageName, versionCode },
  fileUri,
}: PreparedAndroidUpdate): Promise<'permission-required' | 'installer-opened'> {
  const module = updater();
  if (!(await module.canRequestPackageInstalls())) {
    await module.openInstallPermissionSettings();
    return 'permission-required';
  }
  await module.installApk(fileUri, platform().files.contentUri(fileUri), packageName, versionCode);
  return 'installer-opened';
}

/** Leaves no package but a begun one of this release, which the download continues. */
async function makeRoom({ version, versionCode }: AndroidRelease): Promise<string> {
  const { files } = platform();
  const folder = `${files.cacheDirectory}/velmora-updates`;
  const name = safeLocalName(`Velmora-${version}-${versionCode}.apk`);
  await files.createDirectory(folder);
  const packages = (await files.list(folder)).filter(
    (file) => !file.isDirectory && /\.apk$/i.test(file.name),
  );
  await Promise.all(packages.filter((file) => file.name !== name).map(({ uri }) => files.delete(uri)));
  return `${folder}/${encodeURIComponent(name)}`;
}

async function download(
  { url, size }: AndroidPackage,
  fileUri: string,
  signal: AbortSignal | undefined,
  onProgress: (progress: { written: number; expected: number }) => void,
): Promise<void> {
  const { files, downloads } = platform();
  const running = downloads.create(url, fileUri, size, onProgress);
  const cancel = () => void running.cancel().catch(() => {});
  if (signal?.aborted) throw new AndroidUpdateCancelledError();
  signal?.addEventListener('abort', cancel, { once: true });
  let result: { uri: string } | null;
  try {
    result = await running.start();
  } finally {
    signal?.removeEventListener('abort', cancel);
  }
  if (signal?.aborted) {
    await files.delete(fileUri);
    throw new AndroidUpdateCancelledError();
  }
  if (!result) throw new AppError('errors:update.downloadCancelled');
}

function updater(): VelmoraUpdaterModule {
  const module = platform().modules.find('VelmoraUpdater');
  if (!module) throw new Error('The native updater is unavailable.');
  return module;
}
