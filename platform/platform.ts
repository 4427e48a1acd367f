import type { Platform } from '#contract/platform.ts';

let installed: Platform | null = null;

/** Called once by whoever starts the app's logic (page, host or test), before any of it is loaded. */
export function installPlatform(platform: Platform): void {
  installed = platform;
}

export const hasPlatform = (): boolean => installed !== null;

/** What the phone's system would give. Ask for it where it is used, not while a module loads. */
export function platform(): Platform {
  if (!installed) throw new Error('The platform is not installed yet.');
  return installed;
}
