import type { SyncedCredential } from '#core/credentials/synced-credentials.ts';
import type { SyncedHost } from '#core/hosts/synced-hosts.ts';

const times = { createdAt: 1_700_000_000_000, updatedAt: 1_700_000_000_000 };

/** As a company has them: in groups, each with a password of its own, or with one of the credentials. */
export const exampleHosts = (count: number, credentials: SyncedCredential[] = []): SyncedHost[] =>
  Array.from({ length: count }, (_, index) => {
    const credential = credentials[index % (2 * credentials.length)];
    return {
      id: `host-${index}`,
      name: `web-${index}.example`,
      address: `127.0.${index >> 8}.${index & 255}`,
      port: 22,
      protocol: 'ssh',
      username: 'root',
      groupId: `group-${index % 40}`,
      orderIndex: index,
      remark: `Rack ${index % 90}, managed by the platform team`,
      ...(credential
        ? { authMode: 'credential', credentialId: credential.id }
        : { authMode: 'manual', password: `password ${index}` }),
      ...times,
    };
  });

export const exampleCredentials = (count: number): SyncedCredential[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `credential-${index}`,
    name: `Key ${index}`,
    username: 'root',
    authType: 'privateKey',
    keyType: 'rsa',
    privateKey: `-----BEGIN RSA PRIVATE KEY-----\n${`${index} `.repeat(600)}`,
    ...times,
  }));
