import { createHash } from 'node:crypto';
import type { SyncAssetPlan } from '#contract/ssh/sync.ts';
import type { SyncAssetLogo } from '#contract/ssh/sync-data.ts';
import type { SyncCipher } from './cipher.ts';

const folder = 'logos';
const fileName = /^[^/\\]+\.(png|jpe?g|webp|gif|svg)$/i;
const sizeLimit = 8 * 1024 * 1024;

/**
 * Where each picture lies follows from its content and the password. So a new password writes new files, and the old
 * snapshot stays whole until the new one takes its place.
 */
export async function planLogos(
  current: SyncAssetLogo[],
  previous: SyncAssetLogo[],
  password: string,
  cipher: SyncCipher,
): Promise<SyncAssetPlan> {
  const assets = await Promise.all(
    current.map(async (logo) =>
      logo.sha256
        ? { ...logo, objectKey: `${folder}/${await cipher.nameObject(password, logo.sha256)}` }
        : logo,
    ),
  );
  const known = new Set(previous.map(({ objectKey }) => objectKey));
  const uploadKeys = assets.map(({ objectKey }) => objectKey).filter((key) => !known.has(key));
  return { assets, uploadKeys: [...new Set(uploadKeys)] };
}

export function checkLogo({ name, sha256 }: SyncAssetLogo, contentBase64: string): void {
  const content = Buffer.from(contentBase64, 'base64');
  if (!fileName.test(name) || name.includes('..')) throw new Error('The synced logo is no picture.');
  if (content.length > sizeLimit) throw new Error('The synced logo is too large.');
  const digest = createHash('sha256').update(content).digest('hex');
  // Some clients have sent none.
  if (sha256 && digest !== sha256.trim().toLowerCase())
    throw new Error('The synced logo is not the one that was saved.');
}
