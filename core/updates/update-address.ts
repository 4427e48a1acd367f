import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

/** The folder of all manifests and packages; its path ends with a slash. */
export function androidUpdateBaseURL(): URL {
  const setting = platform().build.androidUpdateBaseUrl.trim();
  if (!setting) throw new AppError('errors:update.baseUrlMissing');
  const url = new URL(setting);
  if (url.protocol !== 'https:') throw new AppError('errors:update.httpsRequired');
  url.search = '';
  url.hash = '';
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return url;
}

/** A manifest may name a package of the update service only. */
export function assertTrustedDownloadURL(address: string): void {
  const base = androidUpdateBaseURL();
  const url = new URL(address);
  if (url.origin !== base.origin || !url.pathname.startsWith(base.pathname))
    throw new AppError('errors:update.untrustedUrl');
}
