import { isPlainRecord } from '#contract/plain-record.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import type { UpdateChannel } from './update-channel.host.ts';

/** What the update service tells about the newest release of a channel. */
export interface AndroidReleaseManifest {
  schemaVersion: 1;
  packageName: string;
  channel: UpdateChannel;
  versionName: string;
  versionCode: number;
  publishedAt: string;
  releaseNotes: string;
  mandatoryBelowVersionCode: number | null;
  apk: AndroidPackage;
}

export interface AndroidPackage {
  url: string;
  /** Bytes. */
  size: number;
  /** Hexadecimal. */
  sha256: string;
  abis: string[];
}

const isText = (value: unknown): value is string => typeof value === 'string';
const isFilledText = (value: unknown): value is string => isText(value) && value !== '';
const isPositive = (value: unknown): boolean => Number.isSafeInteger(value) && (value as number) > 0;

/** Fails with the first thing that is wrong. */
export function parseAndroidReleaseManifest(value: unknown): AndroidReleaseManifest {
  const manifest = isPlainRecord(value) ? value : {};
  const apk = isPlainRecord(manifest.apk) ? manifest.apk : {};
  const { mandatoryBelowVersionCode: mandatory } = manifest;
  const rules: [isRight: boolean, fault: TextKey][] = [
    [manifest.schemaVersion === 1, 'errors:update.manifestInvalid'],
    [isFilledText(manifest.packageName), 'errors:update.packageMissing'],
    [manifest.channel === 'stable' || manifest.channel === 'beta', 'errors:update.channelInvalid'],
    [isFilledText(manifest.versionName), 'errors:update.versionMissing'],
    [isPositive(manifest.versionCode), 'errors:update.versionCodeInvalid'],
    [isText(manifest.publishedAt), 'errors:update.publishedAtInvalid'],
    [isText(manifest.releaseNotes), 'errors:update.releaseNotesInvalid'],
    [mandatory === null || isPositive(mandatory), 'errors:update.mandatoryInvalid'],
    [isPlainRecord(manifest.apk), 'errors:update.apkMissing'],
    [isFilledText(apk.url), 'errors:update.apkUrlInvalid'],
    [isPositive(apk.size), 'errors:update.apkSizeInvalid'],
    [isText(apk.sha256) && /^[\da-f]{64}$/i.test(apk.sha256), 'errors:update.apkHashInvalid'],
    [Array.isArray(apk.abis) && apk.abis.every(isFilledText), 'errors:update.apkAbisInvalid'],
  ];
  const broken = rules.find(([isRight]) => !isRight);
  if (broken) throw new AppError(broken[1]);
  return value as AndroidReleaseManifest;
}
