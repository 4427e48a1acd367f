import type { PortForwardConfig } from '#contract/ssh/port-forwards.ts';
import type { ZorvaneAsset } from '#session/bastion/zorvane-assets.ts';
import { hostSessions } from '#session/host-sessions.ts';
import type { ManagedPortForward } from '#session/port-forwards.ts';

export const openPortForwardSession = (hostId: string): Promise<string> =>
  hostSessions.openPortForwardSession(hostId);
export const openZorvanePortForwardSession = (profileId: string, asset: ZorvaneAsset): Promise<string> =>
  hostSessions.openZorvanePortForwardSession(profileId, asset);
export const releasePortForwardSessionIfIdle = (id: string): Promise<void> =>
  hostSessions.releasePortForwardSessionIfIdle(id);

export const startPortForward = (
  id: string,
  config: PortForwardConfig,
  ruleId?: string,
): Promise<ManagedPortForward> => hostSessions.startPortForward(id, config, ruleId);
export const stopPortForward = (forwardId: string): Promise<void> => hostSessions.stopPortForward(forwardId);
