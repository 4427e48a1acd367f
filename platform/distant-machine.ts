import type { HostFacts } from '#contract/platform/device.ts';
import type { DeviceServices } from './device-services.ts';

/**
 * The host's name, when the page is used on another machine. Through a tunnel both ends look local, so we go by what can't
 * be one machine: a browser and a host without a screen, or a phone and something else.
 */
export function findDistantMachine(
  { device, operations }: Pick<HostFacts, 'device' | 'operations'>,
  { isPhone }: Pick<DeviceServices, 'isPhone'>,
): string | null {
  const hasScreen = operations.VelmoraFiles.includes('openFile');
  return hasScreen && device.isPhone === isPhone ? null : device.name || 'localhost';
}
