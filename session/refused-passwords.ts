import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { SSHAuthenticationError } from './engine-client/connect-errors.ts';
import { type LoginServer, loginServers, loginText, type SessionLogin } from './session-login.ts';

/** Milliseconds. As long as many a server counts refused logins before it shuts out the user's address. */
const memory = 10 * 60_000;

/** Passwords that a server has refused. Each further terminal would send them again: instead its user is asked at once. */
export class RefusedPasswords {
  /** By the server's host id. */
  private readonly refused = new Map<string, { login: string; since: number }>();

  add(server: LoginServer): void {
    if (server.password)
      this.refused.set(server.hostId, { login: loginText(server), since: performance.now() });
  }

  /** It has let somebody in. */
  accepted(config: SSHConnectionConfig): void {
    for (const server of loginServers(config))
      if (this.refused.get(server.hostId)?.login === loginText(server)) this.refused.delete(server.hostId);
  }

  /** Its user has no other password. He may put the server right, and the next attempt is to find out. */
  declined(hostId: string): void {
    this.refused.delete(hostId);
  }

  /** Throws as the server would, unless its user has typed one. What he saves meanwhile makes another login. */
  requireOthers(config: SSHConnectionConfig, login: SessionLogin): void {
    for (const server of loginServers(config)) {
      const { hostId, host, port, name } = server;
      const refusal = this.refused.get(hostId);
      if (refusal?.login !== loginText(server) || performance.now() - refusal.since > memory) continue;
      if (login.typedFor(hostId).password !== undefined) continue;
      throw new SSHAuthenticationError({
        code: 'ssh_auth_failed',
        hostId,
        host,
        port,
        ...(name && { name }),
      });
    }
  }
}
