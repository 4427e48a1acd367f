import type { Host } from '#core/hosts/host.ts';
import type { ManagedSSHSession } from '#session/managed-session.ts';

export type TerminalConnectionState =
  'missing-host' | 'host-key-changed' | 'host-key-unknown' | ManagedSSHSession['status'];

/** The session on the screen: what it is, what can be done with it, and how. No command throws but `sendPassword`. */
export interface TerminalSessionController {
  sessionId: string | null;
  managedSession: ManagedSSHSession | null;
  host: Host | null;
  title: string;
  /** User name, address and port. */
  subtitle: string;
  connectionState: TerminalConnectionState;
  /** There has been a connection, and what it has shown stays to be read. */
  hasText: boolean;
  /** The user wants to connect this one. What its server asks is put to him: else it waits beside the text. */
  isWanted: boolean;
  /** Why there is no connection, in the user's words. */
  connectionError: string | null;
  canWrite: boolean;
  /** False for Telnet. */
  supportsSSHTools: boolean;
  canOpenSFTP: boolean;
  /** `followsHost`: also to the server to which its host leads by now. */
  retry: (options?: { followsHost: boolean }) => void;
  /** Ends the session. Another terminal takes its place, where there is one; else the screen is left. */
  close: () => void;
  /**
   * Gives up the attempt to connect. A first one takes its terminal along, and the screen is left. Else all that was there
   * before stays.
   */
  disconnect: () => void;
  /** With a file it opens that in the editor. */
  openSFTP: (textFile?: string) => void;
  /**
   * Types the saved password, without Return, when `isWanted` still says so. False when there is none; rejects when it
   * can't be read.
   */
  sendPassword: (isWanted: () => Promise<boolean>) => Promise<boolean>;
}
