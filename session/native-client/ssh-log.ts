import type { SSHConnectionConfig } from '#contract/ssh/connection.ts';

export function logSSH(event: string, value?: unknown): void {
  if (value === undefined) console.info(`[VelmoraSSH] ${event}`);
  else console.info(`[VelmoraSSH] ${event}`, value);
}

/** Logs a failure of the call and passes it on. */
export async function logged<Result>(event: string, call: () => Promise<Result>): Promise<Result> {
  try {
    return await call();
  } catch (error) {
    console.error(`[VelmoraSSH] ${event}`, error);
    throw error;
  }
}

/** The only form in which a configuration is logged. It names what it shows, so that a new secret stays out. */
export function safeConfig(config: SSHConnectionConfig) {
  const { protocol, hostId, host, port, cols, rows } = config;
  const common = { protocol, hostId, host, port, cols, rows };
  if (config.protocol === 'telnet') {
    return { ...common, hasPassword: false, hasPrivateKey: false, hasKnownHost: false, jumpHosts: 0 };
  }
  return {
    ...common,
    timeoutSec: config.timeoutSec,
    username: config.username,
    authMethod: config.authMethod,
    sshKeepAlive: config.sshKeepAlive,
    hasPassword: Boolean(config.password),
    hasPrivateKey: Boolean(config.privateKey),
    hasKnownHost: Boolean(config.knownHostPublicKey),
    jumpHosts: 'jumpHosts' in config ? (config.jumpHosts?.length ?? 0) : 0,
  };
}
