import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { SSHAuthenticationError } from './engine-client/connect-errors.ts';
import { type LoginServer, loginServers, loginText, type SessionLogin } from './session-login.ts';

/** Milliseconds. As long as many a server counts refused logins before it shuts out the user's address. */
const memory = 10 * 60_000;

/** Passwords that a server has refused. Each further terminal would send them again: instead its user is asked at once. */
export class RefusedPasswords {
  /** By the login, when. */
  private readonly refused = new Map<string, number>();

  add(server: LoginServer): void {
    if (server.password) this.refused.set(loginText(server), performance.now());
  }

  /** It has let somebody in. */
  forget(config: SSHConnectionConfig): void {
    for (const server of loginServers(config)) this.refused.delete(loginText(server));
  }

  /** Throws as the server would, unless its user has typed one. What he saves meanwhile makes another login. */
  requireOthers(config: SSHConnectionConfig, login: SessionLogin): void {
    for (const server of loginServers(config)) {
      const since = this.refused.get(loginText(server)) ?? Number.NEGATIVE_INFINITY;
      if (performance.now() - since > memory || login.typedFor(server.hostId).password !== undefined)
        continue;
      const { hostId, host, port, name } = server;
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
