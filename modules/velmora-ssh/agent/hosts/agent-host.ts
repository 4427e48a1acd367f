import type { ApprovalPolicy } from '#contract/ssh/agent.ts';
import type { BackspaceMode, TerminalEncoding } from '#contract/ssh/connection.ts';
import type { UserWords } from '#modules/velmora-ssh/agent/approval/user-words.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import type { ServerFiles } from '#modules/velmora-ssh/sftp/server-files.ts';

/** A server that the assistant may work on. */
export interface AgentHost {
  readonly id: string;
  readonly name: string;
  /** The same for all logins to one server. */
  readonly machine: string;
  readonly isRestricted: boolean;
  /** The host's own policy wins over that of the prompt. */
  readonly policy: ApprovalPolicy | null;
  /**
   * Works on the host and keeps the connection for as long. The signal aborts with the one given, and when the
   * server is lost.
   */
  use<Value>(
    signal: AbortSignal,
    work: (access: HostAccess, signal: AbortSignal) => Promise<Value>,
  ): Promise<Value>;
}

export interface HostAccess {
  connection: Connection;
  files: ServerFiles;
  encoding: TerminalEncoding;
  backspaceMode: BackspaceMode;
  /** The user's variables for commands there. Some of their values may be secrets. */
  environment: Record<string, string>;
}

/** For a step that a lost connection has cut off: the model must not simply do it again. */
export const cutOff = (reason: string): string => `${reason} Look at how things stand before you try again.`;

/** The hosts of one agent session. */
export interface AgentHosts {
  /** The host that a call is about. Throws with a word for the model. */
  find(named: { hostId: string | undefined; sessionId: string | undefined }): AgentHost;
  /** Whether the user's request is about this host: he has mentioned it, or none at all. */
  isWanted(host: AgentHost, words: UserWords): boolean;
  close(): void;
}
