import type { HostServiceEvents, HostServices } from '#contract/host-services.ts';
import type { Observed, Unlisten } from '#contract/listen.ts';
import type { HostFacts } from '#contract/platform/device.ts';

/** All that the host offers, whoever asks: a page over the link, a test, or background work in the same process. */
export interface HostCore {
  services: HostServices;
  facts: Observed<HostFacts>;
  listen<Service extends keyof HostServiceEvents, Name extends keyof HostServiceEvents[Service]>(
    service: Service,
    name: Name,
    listener: (event: HostServiceEvents[Service][Name]) => void,
  ): Unlisten;
  /** Whether a page is connected right now. */
  linkChanged(isOpen: boolean): void;
  /** The page won't come back. What it has asked for ends; its sessions, transfers and forwards wait for the next one. */
  pageGone(): Promise<void>;
  /** With all that runs over them. */
  endSessions(): Promise<void>;
  close(): Promise<void>;
}
