import { createHash } from 'node:crypto';
import type { ServerHostKeyAlgorithm } from 'ssh2';
import type { SSHAddress } from '#contract/ssh/connection.ts';
import type { HostKey } from '#contract/ssh/session.ts';
import { ConnectFailure } from './connect-failure.ts';

/**
 * Says for each key that a server shows whether to go on. It is asked again at every rekey, so the key accepted
 * first binds the rest of the connection.
 */
export function createHostKeyCheck(server: SSHAddress): (key: Buffer) => ConnectFailure | null {
  const known = server.knownHostPublicKey?.trim() ? server.knownHostPublicKey : null;
  const expected = known && readKnownKey(known);
  return (key) => {
    if (expected && key.equals(expected)) return null;
    const details = describe(server, key);
    if (!known)
      return new ConnectFailure({
        code: 'ssh_host_key_unknown',
        message: 'SSH host key is unknown.',
        details,
      });
    const previous = expected && {
      previousFingerprintSHA256: fingerprintSHA256(expected),
      previousAlgorithm: keyType(expected),
    };
    return new ConnectFailure({
      code: 'ssh_host_key_changed',
      message: 'SSH host key changed.',
      details: { ...details, ...previous },
    });
  };
}

/** A server has several keys. Asked for another one than the known, it would look changed. */
export function hostKeyAlgorithms(knownHostPublicKey: string | null): ServerHostKeyAlgorithm[] {
  const known = knownHostPublicKey && readKnownKey(knownHostPublicKey);
  const first = known ? signaturesOf(keyType(known)) : [];
  return [
    ...algorithms.filter((name) => first.includes(name)),
    ...algorithms.filter((name) => !first.includes(name)),
  ];
}

const algorithms: ServerHostKeyAlgorithm[] = [
  'ssh-ed25519',
  'ecdsa-sha2-nistp256',
  'ecdsa-sha2-nistp384',
  'ecdsa-sha2-nistp521',
  'rsa-sha2-512',
  'rsa-sha2-256',
  'ssh-rsa',
];

const signaturesOf = (type: string) =>
  type === 'ssh-rsa' ? ['rsa-sha2-512', 'rsa-sha2-256', 'ssh-rsa'] : [type];

/** Reads "ssh-ed25519 AAAA... comment", a line of a known_hosts file, or the bare base64. */
function readKnownKey(text: string): Buffer | null {
  const base64 = /(?:^|\s)(AAAA[\w+/]+=*)/.exec(text)?.[1];
  const key = base64 ? Buffer.from(base64, 'base64') : null;
  return key && key.length > 4 + key.readUInt32BE(0) ? key : null;
}

function describe({ host, port, way, name }: SSHAddress, key: Buffer): HostKey {
  const algorithm = keyType(key);
  return {
    host,
    port,
    ...(way && { way }),
    ...(name && { name }),
    algorithm,
    publicKey: `${algorithm} ${key.toString('base64')}`,
    fingerprintSHA256: fingerprintSHA256(key),
    fingerprintMD5: createHash('md5')
      .update(key)
      .digest('hex')
      .replace(/..(?!$)/g, '$&:'),
  };
}

const keyType = (key: Buffer) => key.toString('latin1', 4, 4 + key.readUInt32BE(0));

const fingerprintSHA256 = (key: Buffer) =>
  `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
