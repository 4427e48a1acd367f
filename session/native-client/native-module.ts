import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { platform } from '#platform/platform.ts';

/** The build came without the native module: nothing can connect. */
export class NativeSSHUnavailableError extends Error {
  override name = 'NativeSSHUnavailableError';

  constructor() {
    super('The native module VelmoraSSH is not installed. Build the app with it before connecting.');
  }
}

/** Null when the build came without it. */
export const findVelmoraNativeModule = (): VelmoraSSHModule | null => platform().modules.find('VelmoraSSH');

export function getVelmoraNativeModule(): VelmoraSSHModule {
  const module = findVelmoraNativeModule();
  if (!module) throw new NativeSSHUnavailableError();
  return module;
}

/** Withdraws the system's notice about a reconnection that the app has given up. */
export function cancelTerminalReconnect(): void {
  try {
    findVelmoraNativeModule()?.cancelTerminalReconnect();
  } catch {
    // A notice that stays is no reason to disturb the session.
  }
}

export function isIgnoringBatteryOptimizations(): boolean {
  return answerOrFalse((module) => module.isIgnoringBatteryOptimizations());
}

/** Asks the user for the exemption; true when the question could be shown. */
export function requestIgnoreBatteryOptimizations(): boolean {
  return answerOrFalse((module) => module.requestIgnoreBatteryOptimizations());
}

function answerOrFalse(ask: (module: VelmoraSSHModule) => boolean): boolean {
  try {
    const module = findVelmoraNativeModule();
    return module !== null && ask(module);
  } catch {
    return false;
  }
}
