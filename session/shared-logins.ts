import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';
import { SSHAuthenticationError } from './engine-client/connect-errors.ts';
import { loginServers, loginText } from './session-login.ts';

/** Milliseconds. The first one may wait for its user, or for a server that says nothing. */
const patience = 3000;
/** Milliseconds. Not all sessions hear of a loss at once, and what is refused today may be right in a moment. */
const memory = 5000;

/** How it ended: null unless a server has refused the login. */
type Trial = Promise<SSHAuthenticationError | null>;

/**
 * Logins with which several sessions come back by themselves. After a few refused ones many a server lets nobody in any
 * more from the user's address: so one session tries it first, and where it is refused, the others don't.
 */
export class SharedLogins {
  private readonly trials = new Map<string, Trial>();

  async comeBack<Connection>(
    config: SSHConnectionConfig,
    connect: () => Promise<Connection>,
  ): Promise<Connection> {
    const servers = loginServers(config);
    for (const server of servers) {
      const trial = this.trials.get(loginText(server));
      const refusal = trial && (await Promise.race([trial, pause()]));
      if (refusal?.details.hostId === server.hostId) throw refusal;
    }
    const connecting = connect();
    const trial: Trial = connecting.then(() => null, refusalIn);
    for (const server of servers) this.trials.set(loginText(server), trial);
    void trial.then(() => setTimeout(() => this.forget(trial), memory));
    return connecting;
  }

  private forget(trial: Trial): void {
    for (const [login, each] of this.trials) if (each === trial) this.trials.delete(login);
  }
}

const pause = () => new Promise<null>((resolve) => setTimeout(resolve, patience, null));

const refusalIn = (error: unknown) =>
  error instanceof SSHAuthenticationError && /^ssh_(auth_failed|key_refused)$/.test(error.details.code)
    ? error
    : null;
