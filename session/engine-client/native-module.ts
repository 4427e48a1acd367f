import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { platform } from '#platform/platform.ts';

/** The host came without the engine: nothing can connect. */
export class NativeSSHUnavailableError extends Error {
  override name = 'NativeSSHUnavailableError';

  constructor() {
    super('The native module VelmoraSSH is not installed. Build the app with it before connecting.');
  }
}

/** The engine, which runs in the host. Null when that came without it. */
export const findVelmoraNativeModule = (): VelmoraSSHModule | null => platform().modules.find('VelmoraSSH');

export function getVelmoraNativeModule(): VelmoraSSHModule {
  const module = findVelmoraNativeModule();
  if (!module) throw new NativeSSHUnavailableError();
  return module;
}
