import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { type Entry, openPromise } from 'yauzl';
import { type PackageFacts, readAndroidManifest } from './android-manifest.ts';

const largestManifest = 1024 * 1024;

/** Rejects unless the file has this digest and says itself that it is this version of this app. */
export async function verifyPackage(file: string, expected: PackageFacts, sha256: string): Promise<void> {
  const digest = createHash('sha256');
  await pipeline(createReadStream(file), digest);
  if (digest.digest('hex') !== sha256.toLowerCase())
    throw new Error('The package has another SHA-256 digest.');
  const { packageName, versionCode } = readAndroidManifest(await readManifest(file));
  if (packageName !== expected.packageName || versionCode !== expected.versionCode)
    throw new Error(`The package holds version ${versionCode} of ${packageName}.`);
}

async function readManifest(file: string): Promise<Buffer> {
  const zip = await openPromise(file, { autoClose: false });
  try {
    const found: Entry[] = [];
    for await (const entry of zip.eachEntry())
      if (entry.fileName === 'AndroidManifest.xml') found.push(entry);
    const [manifest] = found;
    // With two of them, the installer might read the other one.
    if (!manifest || found.length > 1 || manifest.uncompressedSize > largestManifest)
      throw new Error('The package has no usable manifest.');
    return await buffer(await zip.openReadStreamPromise(manifest));
  } finally {
    zip.close();
  }
}
