import type { SystemdServiceDetail, SystemdUnitState } from '#contract/ssh/systemd.ts';

/** Stops what runs and starts all else. The list doesn't know yet whether the server allows it. */
export function serviceSwitch(
  service: SystemdUnitState & Partial<SystemdServiceDetail>,
  isRunning = service.activeState === 'active',
) {
  return isRunning
    ? ({ action: 'stop', isAllowed: service.canStop === true } as const)
    : ({ action: 'start', isAllowed: service.canStart === true } as const);
}
