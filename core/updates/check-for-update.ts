import type { InstalledApp } from '#contract/velmora-updater.ts';
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';
import { type AndroidPackage, parseAndroidReleaseManifest } from './release-manifest.ts';
import { androidUpdateBaseURL } from './update-address.ts';
import type { UpdateChannel } from './update-channel.host.ts';

/** A release that is newer than the installed one. */
export interface AndroidRelease {
  packageName: string;
  versionCode: number;
  version: string;
  /** With the product's name. */
  name: string;
  channel: UpdateChannel;
  releaseNotes: string;
  /** The installed version is too old to go on; nothing is blocked by it. */
  mandatory: boolean;
  apk: AndroidPackage;
}

const timeoutMs = 30_000;

/** Whether this build updates itself. Others are updated by whoever has installed them. */
export const isDirectDistributionUpdateSupported = async (): Promise<boolean> =>
  (await getDirectDistributionAppInfo()) !== null;

/** Null: there is nothing newer. */
export async function checkAndroidUpdate(channel: UpdateChannel): Promise<AndroidRelease | null> {
  const installed = await getDirectDistributionAppInfo();
  if (!installed) return null;
  const answer = await platform().http.request({
    method: 'GET',
    url: new URL(`${channel}.json`, androidUpdateBaseURL()).href,
    headers: { accept: 'application/json', 'cache-control': 'no-cache' },
    timeoutMs,
    redirect: 'follow',
  });
  if (answer.status < 200 || answer.status > 299)
    throw new AppError('errors:update.serviceStatus', { status: answer.status });
  const manifest = parseAndroidReleaseManifest(parseAnswer(answer.body));
  const { packageName, versionCode, versionName, mandatoryBelowVersionCode: mandatoryBelow } = manifest;
  if (packageName !== installed.packageName) throw new AppError('errors:update.packageMismatch');
  if (channel === 'stable' && manifest.channel !== 'stable') throw new AppError('errors:update.stableBeta');
  if (versionCode <= installed.versionCode) return null;
  return {
    packageName,
    versionCode,
    version: versionName,
    name: `Velmora ${versionName}`,
    channel: manifest.channel,
    releaseNotes: manifest.releaseNotes,
    mandatory: mandatoryBelow !== null && installed.versionCode < mandatoryBelow,
    apk: manifest.apk,
  };
}

function parseAnswer(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch (cause) {
    throw new AppError('errors:update.manifestInvalid', {}, { cause });
  }
}

async function getDirectDistributionAppInfo(): Promise<InstalledApp | null> {
  const info = await platform().modules.find('VelmoraUpdater')?.getCurrentAppInfo();
  return info?.distribution === 'direct' ? info : null;
}
