import type {
  Login,
  NoProxy,
  ProxyServer,
  SessionPurpose,
  SSHHostConnection,
  SSHServer,
  TelnetConnection,
} from '#contract/ssh/connection.ts';
import { initialTerminalSize, type TerminalSize } from '#contract/terminal-size.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Host, HostAuthentication } from '#core/hosts/host.ts';
import { resolveHostAuthentication } from '#core/hosts/host-authentication.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import { getKnownHost } from '#core/hosts/known-host-store.ts';
import type { NetworkProxy } from '#core/network-proxies/network-proxy-records.ts';
import { getNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import type { SessionTarget } from './managed-session.ts';

/** Seconds, for a host that names none. */
const defaultTimeout = 15;
const telnetPort = 23;
const mostJumpHosts = 50;

/** What the engine needs to reach a saved host. */
export function buildHostTerminalConnectionConfig(
  host: Host,
  size: TerminalSize = initialTerminalSize,
): Promise<SSHHostConnection | TelnetConnection> {
  return host.protocol === 'telnet'
    ? buildTelnetConnectionConfig(host, size)
    : buildHostSSHConnectionConfig(host, size);
}

export async function buildHostSSHConnectionConfig(
  host: Host,
  size: TerminalSize = initialTerminalSize,
): Promise<SSHHostConnection> {
  const config = hostToConnectionConfig(host, ...(await credentialsOf(host)), size);
  return { ...config, ...(await routeTo(host)) };
}

/** Without the jump hosts. */
function hostToConnectionConfig(
  host: Host,
  authentication: HostAuthentication,
  knownHostPublicKey: string | null,
  { cols, rows }: TerminalSize,
): SSHHostConnection {
  return {
    ...serverOf(host, authentication, knownHostPublicKey),
    protocol: 'ssh',
    cols,
    rows,
    encoding: host.encoding,
    backspaceMode: host.backspaceMode,
    restrictedShell: host.restrictedShell,
  };
}

/** Whether the host is reached over others. */
function usesJumpHosts(host: Host): boolean {
  return host.connectMode === 'jump' && Boolean(host.jumpHostIds?.length);
}

/** Switches and firewalls may drop a connection that asks them for what they don't know. */
function effectiveSSHKeepAlive(restrictedShell: boolean, sshKeepAlive = true): boolean {
  return !restrictedShell && sshKeepAlive;
}

/** A host with a restricted shell gives nothing but that and, where it has them, its files. */
export function restrictedShellAllowsConnection(
  restrictedShell: boolean,
  purpose: SessionPurpose,
  targetKind: SessionTarget['kind'],
): boolean {
  return !restrictedShell || purpose === 'sftp' || (purpose === 'terminal' && targetKind === 'shell');
}

async function buildTelnetConnectionConfig(
  host: Host,
  { cols, rows }: TerminalSize,
): Promise<TelnetConnection> {
  const proxy = host.connectMode === 'proxy' ? viaProxy(await requireProxy(host.proxyId)) : null;
  const config = {
    protocol: 'telnet' as const,
    hostId: host.id,
    host: host.address,
    port: host.port || telnetPort,
    encoding: host.encoding,
    backspaceMode: host.backspaceMode,
    cols,
    rows,
    ...(await routeTo(host)),
  };
  return proxy ? { ...config, ...proxy } : config;
}

async function requireProxy(id: string | undefined): Promise<NetworkProxy> {
  const proxy = id ? await getNetworkProxy(id) : null;
  if (!proxy) throw new AppError('networkProxies:missing');
  return proxy;
}

async function routeTo(host: Host): Promise<{ jumpHosts?: SSHServer[] }> {
  return usesJumpHosts(host) ? { jumpHosts: await resolveJumpHostChain(host, []) } : {};
}

/** The servers in the order of travel. A jump host's own route stands ahead of it, so one may appear twice. */
async function resolveJumpHostChain(target: Host, before: readonly string[]): Promise<SSHServer[]> {
  const route = [...before, target.id];
  const ids = (target.jumpHostIds ?? []).map((id) => id.trim()).filter(Boolean);
  const chain: SSHServer[] = [];
  for (const id of ids) {
    if (route.includes(id)) throw new Error(`Circular SSH jump host reference: ${id}`);
    const host = await getHost(id);
    if (!host) throw new Error(`SSH jump host was not found: ${id}`);
    if (host.protocol !== 'ssh') throw new Error(`SSH jump host must use SSH: ${host.name || id}`);
    if (usesJumpHosts(host)) chain.push(...(await resolveJumpHostChain(host, route)));
    chain.push(serverOf(host, ...(await credentialsOf(host))));
    // Each host may double the way to the one before: thirty from a confused device would make it endless.
    if (chain.length > mostJumpHosts) throw new Error('The way leads over too many SSH jump hosts.');
  }
  return chain;
}

async function credentialsOf(host: Host): Promise<[HostAuthentication, string | null]> {
  const [authentication, known] = await Promise.all([
    resolveHostAuthentication(host),
    getKnownHost(host.address, host.port),
  ]);
  return [authentication, known?.publicKey ?? null];
}

function serverOf(
  host: Host,
  authentication: HostAuthentication,
  knownHostPublicKey: string | null,
): SSHServer {
  const { networkProxy, otpSecret } = authentication;
  return {
    hostId: host.id,
    host: host.address,
    port: host.port,
    username: authentication.username,
    knownHostPublicKey,
    timeoutSec: host.connectTimeout || defaultTimeout,
    sshKeepAlive: effectiveSSHKeepAlive(host.restrictedShell, host.sshKeepAlive),
    ...loginOf(authentication),
    otpEnabled: host.otpEnabled,
    otpSecret: (host.otpEnabled && otpSecret) || null,
    otpPrompt: (host.otpEnabled && host.otpPrompt) || null,
    ...(networkProxy ? viaProxy(networkProxy) : withoutProxy),
  };
}

function loginOf({ authType, password, passwordAuth, privateKey, passphrase }: HostAuthentication): Login {
  if (authType === 'privateKey') {
    return {
      authMethod: 'privateKey',
      password: null,
      privateKey: privateKey ?? null,
      passphrase: passphrase ?? null,
    };
  }
  return {
    authMethod: 'password',
    password: password ?? null,
    privateKey: null,
    passphrase: null,
    ...(passwordAuth === undefined ? {} : { passwordAuth }),
  };
}

const viaProxy = (proxy: NetworkProxy): ProxyServer => ({
  proxyType: proxy.type,
  proxyAddress: proxy.address,
  proxyPort: proxy.port,
  proxyUsername: proxy.username,
  proxyPassword: proxy.password,
});

const withoutProxy: NoProxy = {
  proxyType: null,
  proxyAddress: null,
  proxyPort: 0,
  proxyUsername: null,
  proxyPassword: null,
};
