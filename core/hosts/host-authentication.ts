/*
 * Gathers what a login to a host needs: user name, secrets and proxy. Hosts in credential mode
 * take the type and secrets of a stored credential, the others use what is saved with the host
 * itself. The proxy and the one-time secret are loaded first, as both ways return them.
 */
import { getCredentialInternal } from '#core/credentials/credential-records.ts';
import { credentialSecrets, hostSecrets, readSecrets } from '#core/database/record-secrets.ts';
import { unlessUnreadable } from '#core/database/unreadable-secret.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { AppError } from '#core/errors/app-error.ts';
import { getNetworkProxyInternal } from '#core/network-proxies/network-proxy-records.ts';
import type { Host, HostAuthentication } from './host.ts';

export async function resolveHostAuthentication(host: Host): Promise<HostAuthentication> {
  const database = await openVelmoraDatabase();
  // Only what this login uses. For one that can't be read the connection asks, as for one that isn't saved.
  const secretOf = async (field: 'password' | 'otpSecret') =>
    (await readSecrets(database, hostSecrets, host.id, [field]).catch(unlessUnreadable))?.[field];
  const [password, otpSecret] = await Promise.all([
    host.authMode === 'manual' ? secretOf('password') : undefined,
    host.otpEnabled ? secretOf('otpSecret') : undefined,
  ]);
  const networkProxy =
    host.connectMode === 'proxy' ? await getNetworkProxyInternal(database, host.proxyId ?? '') : null;
  // Without this check a missing proxy would leave null, the same value that a direct connection
  // has.
  if (host.connectMode === 'proxy' && !networkProxy) throw new AppError('networkProxies:missing');
  const username = host.username?.trim() ?? '';

  if (host.authMode !== 'credential') {
    // A passwordless login also has the type "password", but with an empty text and `passwordAuth`
    // set. A manual one passes on what `secretOf` gave, which may be undefined.
    const passwordAuth = host.authMode === 'passwordless';
    return {
      username,
      authType: 'password',
      password: passwordAuth ? '' : password,
      passwordAuth,
      networkProxy,
      otpSecret,
    };
  }

  if (!host.credentialId) throw new AppError('errors:ssh.credentialMissing');
  const credential = await getCredentialInternal(database, host.credentialId);
  if (!credential) throw new AppError('errors:ssh.credentialMissing');
  const { authType } = credential;
  // These two types are refused before any secret of the credential is read.
  if (authType === 'localKey') throw new AppError('errors:ssh.localKeyUnavailable');
  if (authType === 'sshAgent') throw new AppError('errors:ssh.sshAgentUnavailable');
  // Reads one field per call, so that key and passphrase can fail apart: an unreadable passphrase
  // is left out, an unreadable key ends the login.
  const read = (field: 'password' | 'privateKey' | 'passphrase') =>
    readSecrets(database, credentialSecrets, credential.id, [field]);
  // A key can't be typed into a question.
  const secrets =
    authType === 'privateKey'
      ? { ...(await read('privateKey')), ...(await read('passphrase').catch(unlessUnreadable)) }
      : await read('password').catch(unlessUnreadable);
  return {
    username: username || credential.username.trim(),
    authType,
    credential: { id: credential.id, name: credential.name },
    ...secrets,
    networkProxy,
    otpSecret,
  };
}
