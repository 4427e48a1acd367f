import type { VelmoraSSHEvents, VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { platform } from '#platform/platform.ts';

/** The host came without the engine: nothing can connect. */
export class NativeSSHUnavailableError extends Error {
  override name = 'NativeSSHUnavailableError';

  constructor() {
    super('The native module VelmoraSSH is not installed. Build the app with it before connecting.');
  }
}

let used: VelmoraSSHModule | null = null;
const listeners: ((engine: VelmoraSSHModule) => void)[] = [];

/** The engine, which runs in the host. */
export function getVelmoraNativeModule(): VelmoraSSHModule {
  const module = platform().modules.find('VelmoraSSH');
  if (!module) throw new NativeSSHUnavailableError();
  if (module !== used) {
    used = module;
    for (const listen of listeners) listen(module);
  }
  return module;
}

/** For as long as the process lives. Can be called before there is a platform: nothing happens before the engine is used. */
export function listenToEngine<Name extends keyof VelmoraSSHEvents>(
  name: Name,
  listener: (event: VelmoraSSHEvents[Name]) => void,
): void {
  const listen = (engine: VelmoraSSHModule) => void engine.listen(name, listener);
  listeners.push(listen);
  if (used) listen(used);
}
