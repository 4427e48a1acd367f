import type { Login, OneTimePassword, SSHAddress, SSHConnectionConfig } from '#contract/ssh/connection.ts';
import type { LoginErrorCode } from '#contract/ssh/login-errors.ts';

/** Of a login: a saved host, a jump host or a bastion's gateway, which knows no one-time passwords of the host's. */
export type LoginServer = SSHAddress & Login & Partial<OneTimePassword>;

/** What the user typed for one server; an absent part is taken from the saved host. */
export interface TransientAuthentication {
  username?: string;
  password?: string;
  passphrase?: string;
}

/** The user's part in the logins of one session. It lives as long as the session and is never stored. */
export class SessionLogin {
  /** By the server's host id. */
  private readonly typed = new Map<string, TransientAuthentication>();
  /** By the server's host id, what was saved for it when the last connection began. */
  private readonly saved = new Map<string, string>();
  /**
   * Servers whose one-time passwords the user answers, because the automatic answer has failed: until one lets him in, or he
   * has saved something else.
   */
  private readonly manualOTP = new Set<string>();
  /** The user has answered questions since the last time that a refusal led to another connection. */
  private hasAnswered = false;
  /** Host id of the server that ended a connection over a wrong answer of the user's, until it asks again. */
  private refusedBy: string | null = null;

  typedFor(hostId: string): TransientAuthentication {
    return this.typed.get(hostId) ?? {};
  }

  remember(hostId: string, login: TransientAuthentication): void {
    this.typed.set(hostId, login);
  }

  answered(): void {
    this.hasAnswered = true;
  }

  /** Whether the server asks anew because the user's answer on the connection before was wrong. */
  isAskedAgain(hostId: string): boolean {
    if (this.refusedBy !== hostId) return false;
    this.refusedBy = null;
    return true;
  }

  /** Whether another connection would let the user answer, for the first time or better. */
  canAnswerAgain(code: LoginErrorCode, server: LoginServer): boolean {
    const failed = code === 'ssh_keyboard_interactive_failed';
    if (!failed && code !== 'ssh_keyboard_interactive_required') return false;
    if (server.otpEnabled) this.manualOTP.add(server.hostId);
    else if (!failed || !this.hasAnswered) return false;
    if (failed && this.hasAnswered) this.refusedBy = server.hostId;
    this.hasAnswered = false;
    return true;
  }

  /** A later connection may answer by itself again. */
  connected(): void {
    this.manualOTP.clear();
    this.hasAnswered = false;
    this.refusedBy = null;
  }

  /** Whether the last connection began with this: if not, it may get in where the one before had to ask. */
  isAsSaved(config: SSHConnectionConfig): boolean {
    return loginServers(config).every((server) => this.saved.get(server.hostId) === loginText(server));
  }

  applyTo(config: SSHConnectionConfig): SSHConnectionConfig {
    const jumpHosts = 'jumpHosts' in config && config.jumpHosts;
    return {
      ...(config.protocol === 'ssh' ? this.applyToServer(config) : config),
      ...(jumpHosts && { jumpHosts: jumpHosts.map((server) => this.applyToServer(server)) }),
    };
  }

  private applyToServer<Server extends LoginServer>(server: Server): Server {
    const saved = loginText(server);
    // It was typed for the server that asked. And what the user has saved since is newer.
    if (saved !== (this.saved.get(server.hostId) ?? saved)) {
      this.typed.delete(server.hostId);
      this.manualOTP.delete(server.hostId);
    }
    this.saved.set(server.hostId, saved);
    const login = applyTransientAuthentication(server, this.typedFor(server.hostId));
    if (!this.manualOTP.has(server.hostId)) return login;
    return { ...login, otpEnabled: false, otpSecret: null, otpPrompt: null };
  }
}

/** Telnet itself has no login, but its jump hosts do. */
export function loginServers(config: SSHConnectionConfig): LoginServer[] {
  const jumpHosts = ('jumpHosts' in config && config.jumpHosts) || [];
  return config.protocol === 'ssh' ? [config, ...jumpHosts] : jumpHosts;
}

/** Where it is, and all with which it lets the user in. */
export const loginText = (server: LoginServer): string =>
  JSON.stringify([
    server.host,
    server.port,
    server.authMethod,
    server.username,
    server.password,
    server.privateKey,
    server.passphrase,
    server.otpSecret,
    server.otpPrompt,
  ]);

function applyTransientAuthentication<Server extends LoginServer>(
  server: Server,
  login: TransientAuthentication,
): Server {
  const username = login.username || server.username;
  if (login.password !== undefined) {
    const { password } = login;
    return { ...server, username, authMethod: 'password', password, privateKey: null, passphrase: null };
  }
  if (login.passphrase !== undefined && server.privateKey) {
    return { ...server, username, passphrase: login.passphrase };
  }
  return { ...server, username };
}
