/*
 * Runs saves and deletions of credentials against one test database, emptied before each test,
 * with a small fake in place of the SSH engine. The first table saves twice and looks at which
 * secrets are left, the second expects a refusal and compares the state before and after it. The
 * last test ties deletion to the bastion profiles in the shared settings.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ModuleRegistry } from '#contract/platform.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  type CredentialInput,
  deleteCredential,
  getCredential,
  getCredentialSecrets,
  listCredentials,
  saveCredential,
} from './credential-store.host.ts';
import { replaceCredentials } from './synced-credentials.ts';

let host: TestDatabase;

beforeAll(async () => {
  // Takes whatever begins with 'rsa' for an RSA key. The null for others ends up as no key type in
  // the credential.
  const engine = { privateKeyTypeForSave: async (key: string) => (key.startsWith('rsa') ? 'rsa' : null) };
  const modules = { find: () => engine } as unknown as ModuleRegistry;
  host = await startTestDatabase(undefined, { modules });
});

// All tests use the id 'c', so a credential left by an earlier one would count as stored.
beforeEach(async () => (await openVelmoraDatabase()).transaction((handle) => replaceCredentials(handle, [])));

afterAll(() => host.remove());

/**
 * Neither input names a secret, so saving one as it stands means keeping what is stored.
 */
const key = { id: 'c', name: 'c', username: 'me', authType: 'privateKey' } as const;
const password = { ...key, authType: 'password' } as const;

// A row has its title, the first save, the second save and the secrets that must be left. The
// password ' p ' keeps its blanks.
test.each<[string, CredentialInput, CredentialInput, object]>([
  ['a rename keeps the password', { ...password, password: ' p ' }, password, { password: ' p ' }],
  [
    'a new passphrase keeps the key',
    { ...key, privateKey: 'rsa' },
    { ...key, passphrase: 's' },
    { privateKey: 'rsa', passphrase: 's' },
  ],
  [
    'another type drops the key',
    { ...key, privateKey: 'rsa' },
    { ...password, password: 'p' },
    { password: 'p' },
  ],
  ['an agent has no secrets', { ...password, password: 'p' }, { ...password, authType: 'sshAgent' }, {}],
])('%s', async (_, first, second, secrets) => {
  await saveCredential(first);
  const saved = await saveCredential(second);
  // In the second row the later save gives just a passphrase, so 'rsa' comes out only if the
  // stored key was read along with it.
  expect(saved.keyType).toBe(second.authType === 'privateKey' ? 'rsa' : undefined);
  // Through JSON, as the payload is stored: an undefined `keyType` has no property there.
  expect(await getCredential('c')).toEqual(JSON.parse(JSON.stringify(saved)));
  expect(await getCredentialSecrets('c')).toEqual(secrets);
});

// Null in the second place means that nothing is stored before the refused save.
test.each<[string, CredentialInput | null, CredentialInput, string]>([
  ['no password', null, password, 'errors:ssh.passwordRequired'],
  [
    'a password emptied',
    { ...password, password: 'p' },
    { ...password, password: '' },
    'errors:ssh.passwordRequired',
  ],
  ['no key', null, { ...key, privateKey: ' \n' }, 'errors:zorvane.credentialContentMissing'],
  [
    'a key blanked',
    { ...key, privateKey: 'rsa' },
    { ...key, privateKey: ' ' },
    'errors:zorvane.credentialContentMissing',
  ],
  ['a password for a key', { ...password, password: 'p' }, key, 'errors:zorvane.credentialContentMissing'],
])('refused, and nothing lost: %s', async (_, stored, input, message) => {
  if (stored) await saveCredential(stored);
  const before = [await listCredentials(), await getCredentialSecrets('c')];
  await expect(saveCredential(input)).rejects.toThrow(message);
  expect([await listCredentials(), await getCredentialSecrets('c')]).toEqual(before);
});

test('a key that a bastion knows the user by stays until the bastion is gone', async () => {
  await saveCredential({ ...key, privateKey: 'rsa' });
  const database = await openVelmoraDatabase();
  // The null stands for a damaged profile, which must not keep the one after it from being found.
  const profiles = [null, { id: 'bastion', credentialId: 'c' }];
  await setJSONValue(database, 'settings_shared', { zorvane: { profiles } });
  await expect(deleteCredential('c')).rejects.toThrow('errors:ssh.credentialInUse');
  // The refusal has to come before the secrets are deleted, not just before the record is.
  expect(await getCredentialSecrets('c')).toEqual({ privateKey: 'rsa' });
  await setJSONValue(database, 'settings_shared', { zorvane: null });
  await deleteCredential('c');
  expect(await getCredential('c')).toBeNull();
});
