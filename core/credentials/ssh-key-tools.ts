/*
 * Calls the platform's SSH engine to make keys and to read them. An empty answer becomes an error
 * where a key is required, and undefined where just its type is asked for. The engine is looked up
 * at each call, and a platform without one makes the call reject.
 */
import type { GeneratedKeyType, SSHKeyType } from '#contract/ssh/keys.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

export async function generateManagedSSHKey(
  type: GeneratedKeyType = 'ed25519',
): Promise<{ privateKey: string; publicKey: string }> {
  const pair = await engine().generateManagedSSHKey(type);
  if (!pair.privateKey?.trim() || !pair.publicKey?.trim())
    throw new AppError('errors:ssh.keyGenerationFailed');
  return pair;
}

/** The line for a server's authorized-keys file. */
export async function deriveAuthorizedPublicKey(privateKey: string, passphrase = ''): Promise<string> {
  const publicKey = (await engine().deriveAuthorizedPublicKey(privateKey, passphrase))?.trim();
  if (!publicKey) throw new AppError('errors:ssh.publicKeyReadFailed');
  return publicKey;
}

export async function privateKeyTypeForSave(
  privateKey: string,
  passphrase = '',
): Promise<SSHKeyType | undefined> {
  // So a key whose type the engine doesn't tell can still be saved, without a type.
  return (await engine().privateKeyTypeForSave(privateKey, passphrase)) || undefined;
}

function engine(): VelmoraSSHModule {
  const found = platform().modules.find('VelmoraSSH');
  if (!found) throw new Error('The SSH engine is unavailable.');
  return found;
}
