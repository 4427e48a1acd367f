import { AppError } from '#core/errors/app-error.ts';
import type { SyncProvider } from './sync-provider.ts';

const refuse = async (): Promise<never> => {
  throw new AppError('errors:sync.icloudUnsupported');
};

/** Only Apple's own devices reach it. */
export const iCloudSyncProvider: SyncProvider = {
  test: refuse,
  download: refuse,
  upload: refuse,
  readObject: refuse,
  writeObject: refuse,
};
