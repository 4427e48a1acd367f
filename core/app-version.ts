import { platform } from '#platform/platform.ts';

export const currentAppVersion = (): string => platform().build.appVersion || 'unknown';
