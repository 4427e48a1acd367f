/*
 * Puts together all that the engine needs to reach one asset through the SSH gateway of a Zorvane
 * instance. The stored profile decides between a managed key and a login for one connection, and
 * gives the gateway and the route to it. Settings are checked before the user is asked for an
 * approval, so a broken profile fails without opening a page. Nothing connects here and no state
 * is kept: each call reads the profile and the credential again.
 */
import { withoutBrackets } from '#contract/server-address.ts';
import type { BastionConnection, BastionRoute, Login } from '#contract/ssh/connection.ts';
import { initialTerminalSize, type TerminalSize } from '#contract/terminal-size.ts';
import { getCredential, getCredentialSecrets } from '#core/credentials/credential-store.host.ts';
import { AppError } from '#core/errors/app-error.ts';
import type { Host } from '#core/hosts/host.ts';
import { getKnownHost } from '#core/hosts/known-host-store.ts';
import { wayTo } from '#core/hosts/way-to-host.ts';
import { authorizeZorvaneAsset } from './authorize-zorvane-asset.ts';
import { requireZorvaneProfile } from './stored-zorvane-settings.ts';
import { connectTimeout, zorvaneAssetHost } from './zorvane-asset-host.ts';
import type { ZorvaneAsset } from './zorvane-assets.ts';
import type { ZorvaneProfile } from './zorvane-profile.ts';

export interface ZorvaneSSHConnection {
  host: Host;
  /** Holds secrets in clear. */
  config: BastionConnection;
}

/**
 * The signal and onAsked matter only during the authorization. Where that is skipped, nobody looks
 * at them.
 */
interface AuthorizationOptions {
  /** The user may have to approve the access in the browser first. */
  allowInteractiveAuthorization?: boolean;
  /** Nobody wants the connection any more. */
  signal?: AbortSignal | undefined;
  /** Now it is for the user to go on, in the browser. */
  onAsked?: (() => void) | undefined;
}

export async function buildZorvaneSSHConnection(
  profileId: string,
  asset: ZorvaneAsset,
  { cols, rows }: TerminalSize = initialTerminalSize,
  { allowInteractiveAuthorization = false, ...asking }: AuthorizationOptions = {},
): Promise<ZorvaneSSHConnection> {
  const profile = await requireZorvaneProfile(profileId);
  const credentialId = profile.credentialId.trim();
  // Throws for a key that can't be used. It never falls back to the one-time login, as that could
  // open a page the user doesn't expect.
  const managedKey = credentialId ? await loadManagedKey(profile, credentialId) : null;
  const gateway = gatewayOf(profile);
  const known = await getKnownHost(gateway.host, gateway.port, gateway.way);

  // Where nobody can be asked, this is skipped without an error and the connection is built all
  // the same.
  if (!managedKey && allowInteractiveAuthorization) {
    await authorizeZorvaneAsset(profile.id, asset.id, 'ssh', asking);
  }
  const host = { ...zorvaneAssetHost(profileId, asset), ...(managedKey && { credentialId }) };
  // With the account " ann " and the asset shop the user name is ann:shop, so the gateway learns
  // the target from it. Without a key it stays empty. The host and port come from the gateway, not
  // from the asset.
  const config: BastionConnection = {
    protocol: 'ssh',
    hostId: host.id,
    ...gateway,
    username: managedKey ? `${profile.accountUsername.trim()}:${asset.id}` : '',
    ...(managedKey ?? oneTimeLogin),
    knownHostPublicKey: known?.publicKey ?? null,
    timeoutSec: connectTimeout,
    sshKeepAlive: host.sshKeepAlive,
    restrictedShell: host.restrictedShell,
    cols,
    rows,
    ...routeOver(profile, asset.id),
  };
  return { host, config };
}

/** The engine fetches one from the instance for each connection. */
const oneTimeLogin: Login = { authMethod: 'password', password: null, privateKey: null, passphrase: null };

/**
 * Checks the account name first, since the user name can't be formed without it. A missing
 * passphrase becomes an empty text, while a missing or blank key is an error.
 */
async function loadManagedKey(profile: ZorvaneProfile, credentialId: string): Promise<Login> {
  if (!profile.accountUsername.trim()) throw new AppError('errors:zorvane.usernameMissing');
  const credential = await getCredential(credentialId);
  if (!credential) throw new AppError('errors:zorvane.credentialMissing');
  if (credential.authType !== 'privateKey') throw new AppError('errors:zorvane.privateKeyOnly');
  const { privateKey, passphrase = '' } = await getCredentialSecrets(credentialId);
  if (!privateKey?.trim()) throw new AppError('errors:zorvane.privateKeyEmpty');
  return { authMethod: 'privateKey', password: null, privateKey, passphrase };
}

/**
 * An empty sshHost means the host name of baseUrl, but never its port: that is always sshPort. If
 * baseUrl can't be parsed either, there is no host left and it throws.
 */
function gatewayOf({ sshHost, sshPort: port, baseUrl, sshProxyEnabled }: ZorvaneProfile) {
  const host = sshHost.trim() || withoutBrackets(URL.parse(baseUrl)?.hostname ?? '');
  if (!host) throw new AppError('errors:zorvane.invalidGateway');
  // Several instances may stand behind one name, each with a gateway of its own.
  const connectMode = sshProxyEnabled ? 'proxy' : 'direct';
  return { host, port, way: wayTo({ address: host, port, connectMode, proxyId: baseUrl }) };
}

/**
 * The address and token of the instance are always there, and appear a second time as the proxy's
 * only when SSH travels through it. Fields of features that are switched off are copied too; their
 * Enabled flags tell whether they count.
 */
const routeOver = (profile: ZorvaneProfile, assetId: string): BastionRoute => ({
  zorvaneBaseUrl: profile.baseUrl,
  zorvaneApiToken: profile.apiToken,
  zorvaneAssetId: assetId,
  zorvaneProxyUrl: profile.sshProxyEnabled ? profile.baseUrl : null,
  zorvaneProxyToken: profile.sshProxyEnabled ? profile.apiToken : null,
  zorvaneBasicAuthEnabled: profile.basicAuthEnabled,
  zorvaneBasicAuthUsername: profile.basicAuthUsername,
  zorvaneBasicAuthPassword: profile.basicAuthPassword,
  zorvaneInsecureSkipVerify: profile.insecureSkipVerify,
  zorvaneMTLSEnabled: profile.mtlsEnabled,
  zorvaneMTLSP12Data: profile.mtlsP12Data,
  zorvaneMTLSP12Password: profile.mtlsP12Password,
  zorvaneUpstreamProxyEnabled: profile.upstreamProxyEnabled,
  zorvaneUpstreamProxyType: profile.upstreamProxyType,
  zorvaneUpstreamProxyAddress: profile.upstreamProxyAddress,
  zorvaneUpstreamProxyPort: profile.upstreamProxyPort,
  zorvaneUpstreamProxyUsername: profile.upstreamProxyUsername,
  zorvaneUpstreamProxyPassword: profile.upstreamProxyPassword,
  zorvaneCustomHeaders: profile.customHeaders,
});
