import type { Unlisten } from '#contract/listen.ts';
import { getPrivateStorageDirectory } from '#core/private-storage.ts';
import { platform } from '#platform/platform.ts';
import { sharedState } from '#platform/shared-state.ts';

// Pictures that users have chosen on other devices. Only sync writes them, and hosts name them "custom/" and the file.

/** How often each logo was written: a browser would go on showing the picture that it knows. */
const revisions = sharedState<Readonly<Record<string, number>>>('logos/revisions', {});

export function subscribeAssetLogoChanges(listener: () => void): Unlisten {
  const unlisten = [revisions.listen(listener), platform().storedLogos.listen(listener)];
  return () => {
    for (const end of unlisten) end();
  };
}

export const listSyncedHostLogoNames = (): string[] =>
  platform()
    .storedLogos.get()
    .filter(isSafeLogoName)
    .sort((one, other) => one.localeCompare(other));

/** Where the page finds the picture; null when there is none of this name. */
export function getSyncedHostLogoURI(name: string): string | null {
  const fileName = name.trim();
  if (!isSafeLogoName(fileName) || !platform().storedLogos.get().includes(fileName)) return null;
  const address = platform().files.pageAddress(logoFile(fileName));
  const revision = revisions.get()[fileName];
  return revision ? `${address}&revision=${revision}` : address;
}

/** False: the name or the data is not that of a picture that can be shown, or it could not be written. */
export async function saveSyncedHostLogo(name: string, base64: string): Promise<boolean> {
  const fileName = name.trim();
  const bytes = decodeBase64(base64);
  if (!isSafeLogoName(fileName) || !bytes) return false;
  try {
    await platform().files.writeBytes(logoFile(fileName), bytes);
  } catch (error) {
    console.error('[host-logos] failed to save a logo', error);
    return false;
  }
  const known = revisions.get();
  revisions.set({ ...known, [fileName]: (known[fileName] ?? 0) + 1 });
  return true;
}

export async function readSyncedHostLogoBase64(name: string): Promise<string | null> {
  const fileName = name.trim();
  if (!isSafeLogoName(fileName)) return null;
  try {
    const bytes = await platform().files.readBytes(logoFile(fileName));
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  } catch {
    return null;
  }
}

const isSafeLogoName = (name: string): boolean =>
  /\.(png|jpe?g|webp|gif|svg)$/i.test(name) && !/[/\\]|\.\./.test(name);

const logoFile = (name: string): string =>
  `${getPrivateStorageDirectory('asset-logos')}/${encodeURIComponent(name)}`;

/** Also takes a data address. */
function decodeBase64(text: string): Uint8Array | null {
  const base64 = text.trim().replace(/^data:[^;]+;base64,/i, '');
  if (!base64.trim()) return null;
  try {
    return Uint8Array.from(atob(base64), (char) => char.charCodeAt(0));
  } catch {
    return null;
  }
}
