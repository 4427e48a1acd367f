import { platform } from '#platform/platform.ts';

const mostBytes = 4 * 1024 * 1024;
const loaded = new Map<string, Promise<string>>();

/** The page may load nothing from other servers, so the host brings the picture. Rejects when there is none. */
export function loadAccountPicture(url: string): Promise<string> {
  const known = loaded.get(url);
  if (known) return known;
  const loading = load(url);
  loaded.set(url, loading);
  // Offline now, there may be a picture later.
  loading.catch(() => loaded.delete(url));
  return loading;
}

async function load(url: string): Promise<string> {
  const { files, downloads } = platform();
  const uri = `${files.cacheDirectory}/account-pictures/${crypto.randomUUID()}`;
  try {
    await downloads.create(url, uri, mostBytes, () => {}).start();
    return URL.createObjectURL(new Blob([new Uint8Array(await files.readBytes(uri))]));
  } finally {
    await files.delete(uri);
  }
}
