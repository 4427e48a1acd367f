import { namedFailure } from '#contract/failure.ts';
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
import { wayTo } from '#core/hosts/way-to-host.ts';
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
  { cols, rows }: TerminalSize = initialTerminalSize,
): Promise<SSHHostConnection> {
  const jumpHosts = await findJumpHosts(host);
  const { encoding, backspaceMode, restrictedShell } = host;
  return {
    ...(await serverOf(host, jumpHosts)),
    protocol: 'ssh',
    cols,
    rows,
    encoding,
    backspaceMode,
    restrictedShell,
    ...(await routeOver(jumpHosts)),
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
  const jumpHosts = await findJumpHosts(host);
  const config = {
    protocol: 'telnet' as const,
    hostId: host.id,
    host: host.address,
    port: host.port || telnetPort,
    way: wayOver(jumpHosts, host),
    encoding: host.encoding,
    backspaceMode: host.backspaceMode,
    cols,
    rows,
    ...(await routeOver(jumpHosts)),
  };
  return proxy ? { ...config, ...proxy } : config;
}

async function requireProxy(id: string | undefined): Promise<NetworkProxy> {
  const proxy = id ? await getNetworkProxy(id) : null;
  if (!proxy) throw new AppError('networkProxies:missing');
  return proxy;
}

async function routeOver(jumpHosts: readonly Host[]): Promise<{ jumpHosts?: SSHServer[] }> {
  if (jumpHosts.length === 0) return {};
  return {
    jumpHosts: await Promise.all(jumpHosts.map((host, place) => serverOf(host, jumpHosts.slice(0, place)))),
  };
}

const findJumpHosts = async (host: Host) => (usesJumpHosts(host) ? resolveJumpHostChain(host, []) : []);

/** In the order of travel. A jump host's own route stands ahead of it, so one may appear twice. */
async function resolveJumpHostChain(target: Host, before: readonly string[]): Promise<Host[]> {
  const route = [...before, target.id];
  const ids = (target.jumpHostIds ?? []).map((id) => id.trim()).filter(Boolean);
  const chain: Host[] = [];
  for (const id of ids) {
    if (route.includes(id)) throw new AppError('errors:ssh.jumpHostCycle');
    const host = await getHost(id);
    if (!host) throw new AppError('errors:ssh.jumpHostMissing');
    if (host.protocol !== 'ssh') throw new AppError('errors:ssh.jumpHostProtocol');
    if (usesJumpHosts(host)) chain.push(...(await resolveJumpHostChain(host, route)));
    chain.push(host);
    // Each host may double the way to the one before: thirty from a confused device would make it endless.
    if (chain.length > mostJumpHosts) throw namedFailure('too_many_jump_hosts');
  }
  return chain;
}

/** With all that lies before it, also where that is the route of another jump host. */
const wayOver = (hops: readonly Host[], host: Host): string =>
  wayTo(hops.length === 0 ? host : { ...host, connectMode: 'jump', jumpHostIds: hops.map(({ id }) => id) });

async function serverOf(host: Host, hops: readonly Host[]): Promise<SSHServer> {
  const way = wayOver(hops, host);
  const [authentication, known] = await Promise.all([
    resolveHostAuthentication(host),
    getKnownHost(host.address, host.port, way),
  ]);
  const { networkProxy, otpSecret } = authentication;
  return {
    hostId: host.id,
    name: host.name.trim() || host.address,
    host: host.address,
    port: host.port,
    way,
    username: authentication.username,
    knownHostPublicKey: known?.publicKey ?? null,
    timeoutSec: host.connectTimeout || defaultTimeout,
    sshKeepAlive: effectiveSSHKeepAlive(host.restrictedShell, host.sshKeepAlive),
    ...loginOf(authentication),
    otpEnabled: host.otpEnabled,
    otpSecret: (host.otpEnabled && otpSecret) || null,
    otpPrompt: (host.otpEnabled && host.otpPrompt) || null,
    ...(networkProxy ? viaProxy(networkProxy) : withoutProxy),
  };
}

function loginOf(authentication: HostAuthentication): Login {
  const { authType, password, passwordAuth, privateKey, passphrase, credential } = authentication;
  if (authType === 'privateKey') {
    return {
      authMethod: 'privateKey',
      password: null,
      privateKey: privateKey ?? null,
      passphrase: passphrase ?? null,
      ...(credential && { credential }),
    };
  }
  return {
    authMethod: 'password',
    password: password ?? null,
    privateKey: null,
    passphrase: null,
    ...(passwordAuth === undefined ? {} : { passwordAuth }),
    ...(credential && { credential }),
  };
}

const viaProxy = (proxy: NetworkProxy): ProxyServer => ({
  proxyType: proxy.type,
  proxyAddress: proxy.address,
  proxyPort: proxy.port,
  proxyUsername: proxy.username,
  proxyPassword: proxy.password,
  proxy: { id: proxy.id, name: proxy.name },
});

const withoutProxy: NoProxy = {
  proxyType: null,
  proxyAddress: null,
  proxyPort: 0,
  proxyUsername: null,
  proxyPassword: null,
};
