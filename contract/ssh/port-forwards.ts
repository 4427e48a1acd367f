export interface PortForwardCalls {
  /** Rejects when the port can't be opened; a forward that was answered is one that listens. */
  startPortForward(sessionId: string, config: PortForwardConfig): Promise<PortForwardRuntime>;
  /** Also resolves for a forward that is already gone. */
  stopPortForward(forwardId: string): Promise<void>;
  /** The forwards of all sessions. */
  listPortForwards(): Promise<PortForwardRuntime[]>;
}

/**
 * "local" listens here and reaches a target seen from the server; "remote" listens on the server and reaches a
 * target seen from here; "dynamic" is a proxy here whose clients choose their targets, seen from the server.
 */
export type PortForwardConfig = {
  /** Absent: 127.0.0.1, and 0.0.0.0 for "remote". */
  listenHost?: string;
  /** 0 takes any free port. */
  listenPort: number;
} & (
  | { mode: 'local' | 'remote'; targetHost?: string; targetPort: number }
  | { mode: 'dynamic'; proxyProtocol: PortForwardProxy }
);

export type PortForwardProxy = 'socks5' | 'http';

/** Rules are matched to running forwards by exact text, so hosts come back as they were given. */
export type PortForwardRuntime = {
  forwardId: string;
  sessionId: string;
  /** For display, such as "127.0.0.1:8080". */
  listenAddress: string;
  listenHost: string;
  /** The real port, also when 0 was asked for. */
  listenPort: number;
  /** When none was given: "127.0.0.1" for "remote", else empty. */
  targetHost: string;
  /** 0 for "dynamic". */
  targetPort: number;
  status: PortForwardStatus;
  /** Why the last connection didn't reach its target: "refused" there, "prohibited" by the server, or in its own words. */
  error?: string;
  activeConnectionCount: number;
} & ({ mode: 'local' | 'remote' } | { mode: 'dynamic'; proxyProtocol: PortForwardProxy });

export type PortForwardStatus = 'starting' | 'running' | 'stopped' | 'failed';

export interface PortForwardEvents {
  /** Always the complete record. "stopped" and "failed" are final, and never overtake the answer of the start. */
  onPortForwardEvent: PortForwardRuntime;
}
