import type { HostServices } from '#contract/host-services.ts';
import type { HostConnection } from '#platform/host-connection.ts';

/** All that the host offers, whoever asks: a page over the link, a test, or background work in the same process. */
export interface HostCore extends Pick<HostConnection, 'facts' | 'listen'> {
  services: HostServices;
  /** Whether a page is connected right now. */
  linkChanged(isOpen: boolean): void;
  /** The page won't come back. What it has asked for ends; its sessions, transfers and forwards wait for the next one. */
  pageGone(): Promise<void>;
  /** With all that runs over them. */
  endSessions(): Promise<void>;
  close(): Promise<void>;
}
