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
  /** A page is here. */
  linkOpen(): void;
  /** The link to the page broke: its open transactions are rolled back; its sessions live on. */
  linkLost(): Promise<void>;
  /** The page won't come back. What it has asked for ends; its sessions, transfers and forwards wait for the next one. */
  pageGone(): Promise<void>;
  /** With all that runs over them. */
  endSessions(): Promise<void>;
  close(): Promise<void>;
}
