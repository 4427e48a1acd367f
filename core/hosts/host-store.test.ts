import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { deleteCredential, saveCredential } from '#core/credentials/credential-store.host.ts';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { whatGoesWith } from '#core/local-data/what-goes-with.host.ts';
import { writeNetworkProxy } from '#core/network-proxies/network-proxy-records.ts';
import { savePortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { saveDetectedHostOS } from './detected-os.ts';
import { resolveDetectedOSLogo } from './detected-os-logo.ts';
import type { HostInput } from './host.ts';
import { resolveHostAuthentication } from './host-authentication.ts';
import { listHostGroups } from './host-group-store.host.ts';
import { deleteHost, getHost, getHostSecrets, listHosts, saveHost } from './host-store.host.ts';
import { replaceHosts } from './synced-hosts.ts';

let host: TestDatabase;
let database: Database;
let changes = 0;

beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
  subscribeLocalDataChanges(() => changes++);
});

beforeEach(() => database.transaction((handle) => replaceHosts(handle, [])));

afterAll(() => host.remove());

const input = (fields: Partial<HostInput> = {}): HostInput => ({
  name: 'web',
  address: '10.0.0.1',
  port: 22,
  authMode: 'manual',
  ...fields,
});

test('a serial host has no address', async () => {
  const saved = await saveHost(
    input({ name: '', address: '', protocol: 'serial', serialPort: '/dev/ttyS0' }),
  );
  expect(await getHost(saved.id)).toMatchObject({ name: '/dev/ttyS0', address: '' });
});

test('a host knows for how many others, and for how many port forwards, it is the way', async () => {
  const { id } = await saveHost(input());
  await saveHost(input({ connectMode: 'jump', jumpHostIds: ['x', id] }));
  const other = await saveHost(input({ connectMode: 'jump', jumpHostIds: ['x'] }));
  await savePortForward({ name: 'web', type: 'local', hostId: id });
  await savePortForward({ name: 'other', type: 'local', hostId: other.id });
  const lines = ['deletion.hosts', 'deletion.forwards', 'deletion.forGood'];
  expect(await whatGoesWith({ kind: 'host', id })).toEqual(lines);
  await database.run(`UPDATE hosts SET payload = 'damaged' WHERE id = ?`, [other.id]);
  expect(await whatGoesWith({ kind: 'host', id })).toEqual(lines);
});

test('a save keeps what it is not given and removes what is empty', async () => {
  const { id } = await saveHost(
    input({ id: 'h', remark: ' rack 4 ', username: 'root', startupCommand: 'top', restrictedShell: true }),
  );
  await database.run(
    `UPDATE hosts SET payload = json_set(payload, '$.future', 'kept', '$.aiCommandPolicy', 'new')`,
  );
  const saved = await saveHost(
    input({ id, name: ' ', startupCommand: '', connectMode: 'jump', jumpHostIds: ['x'] }),
  );
  expect(saved).toMatchObject({
    name: '10.0.0.1',
    remark: 'rack 4',
    jumpHostIds: ['x'],
    sshKeepAlive: false,
  });
  expect(saved).not.toHaveProperty('startupCommand');
  expect(saved).not.toHaveProperty('username');
  expect(await getHost(id)).toEqual({ ...saved, aiCommandPolicy: 'default' });
  const direct = await saveHost({
    ...saved,
    connectMode: 'direct',
    restrictedShell: false,
    sshKeepAlive: true,
  });
  expect(direct).toMatchObject({ future: 'kept', sshKeepAlive: true, createdAt: saved.createdAt });
  expect(direct).not.toHaveProperty('jumpHostIds');
});

test.each<[string, Partial<HostInput>, object]>([
  ['not given', {}, { password: ' pw ', otpSecret: 'seed' }],
  ['emptied', { password: '', otpSecret: ' ' }, {}],
  ['changed', { password: 'new' }, { password: 'new', otpSecret: 'seed' }],
  ['passwordless', { authMode: 'passwordless', password: 'ignored' }, { otpSecret: 'seed' }],
  [
    'with a credential',
    { authMode: 'credential', credentialId: 'login' },
    { password: ' pw ', otpSecret: 'seed' },
  ],
])('secrets of a host after a save: %s', async (_, change, left) => {
  await saveCredential({ id: 'login', name: 'login', username: 'me', authType: 'password', password: 'x' });
  await saveHost(input({ id: 'h', password: ' pw ', otpSecret: ' seed ' }));
  await saveHost(input({ id: 'h', ...change }));
  expect(await getHostSecrets('h')).toEqual(left);
  expect(await database.all('SELECT 1 FROM host_secrets')).toHaveLength(Object.keys(left).length ? 1 : 0);
  expect(
    (await database.all('SELECT payload FROM hosts')).map((row) => JSON.stringify(row)).join(),
  ).not.toMatch(/pw|seed/);
});

test.each<[Partial<HostInput>, string]>([
  [{ customId: '-web' }, 'hosts:form.customIdInvalid'],
  [{ customId: 'a'.repeat(65) }, 'hosts:form.customIdInvalid'],
  [{ customId: ' ABC ' }, 'hosts:form.customIdExists'],
  [{ customId: 'FIRST' }, 'hosts:form.customIdExists'],
  [{ id: 'Abc' }, 'hosts:form.customIdExists'],
  [{ authMode: 'credential', credentialId: 'gone' }, 'errors:ssh.credentialInvalid'],
  [{ connectMode: 'proxy', proxyId: 'gone' }, 'networkProxies:required'],
])('a refused save of %j stores nothing', async (fields, message) => {
  await saveHost(input({ id: 'First', customId: 'Abc' }));
  const before = changes;
  await expect(saveHost(input({ password: 'pw', ...fields }))).rejects.toThrow(message);
  expect(await listHosts()).toHaveLength(1);
  expect(await database.all(`SELECT name FROM secrets WHERE name LIKE 'host%'`)).toEqual([]);
  expect(changes).toBe(before);
});

test('groups are found by name', async () => {
  await setJSONValue(database, 'host_groups', [{ id: 'g', name: 'production' }]);
  const first = await saveHost(input({ groupName: ' Production ' }));
  const second = await saveHost(input({ groupName: 'Lab' }));
  expect(first.groupId).toBe('g');
  expect(await listHostGroups()).toEqual([
    { id: 'g', name: 'production' },
    { id: second.groupId, name: 'Lab' },
  ]);
});

test('a deleted host takes its secrets and favourites along', async () => {
  await saveHost(input({ id: 'h', password: 'pw' }));
  const others = [{ id: '2', scope: 'host:other' }];
  await setJSONValue(database, 'sftp_favorite_paths', [{ id: '1', scope: 'host:h' }, ...others]);
  await deleteHost('h');
  expect(await getHost('h')).toBeNull();
  expect(await database.all(`SELECT name FROM secrets WHERE name LIKE 'host%'`)).toEqual([]);
  expect(await getJSONValue(database, 'sftp_favorite_paths', [])).toEqual(others);
});

test('a failed sync leaves records and secrets as they were', async () => {
  await saveHost(input({ id: 'h', password: 'pw' }));
  const synced = {
    id: 'new',
    name: 'n',
    address: 'a',
    port: 1,
    createdAt: 1,
    updatedAt: 1,
    password: 'other',
  };
  const failing = database.exclusiveTransaction(async (handle) => {
    await replaceHosts(handle, [synced]);
    throw new Error('connection reset');
  });
  await expect(failing).rejects.toThrow('connection reset');
  expect(await getHostSecrets('h')).toEqual({ password: 'pw' });

  await database.exclusiveTransaction((handle) => replaceHosts(handle, [synced]));
  expect((await listHosts()).map(({ id }) => id)).toEqual(['new']);
  expect(await getHostSecrets('new')).toEqual({ password: 'other' });
  expect(await getHostSecrets('h')).toEqual({});
});

test('the first detected system stays, and gives a logo', async () => {
  await saveHost(input({ id: 'h' }));
  await saveHost(input({ id: 'switch', restrictedShell: true }));
  const [first] = await Promise.all([
    saveDetectedHostOS('h', ' Ubuntu 22.04 '),
    saveDetectedHostOS('h', 'Debian'),
  ]);
  expect(first).toMatchObject({ detectedOS: 'Ubuntu 22.04', logo: 'ubuntu' });
  expect(await getHost('h')).toEqual(first);
  await database.run(`UPDATE hosts SET payload = json_remove(payload, '$.logo') WHERE id = 'h'`);
  expect(await saveDetectedHostOS('h', 'Debian')).toMatchObject({
    detectedAt: first?.detectedAt,
    logo: 'ubuntu',
  });
  await saveHost(input({ id: 'h', logo: '' }));
  await saveHost(input({ id: 'h', name: 'renamed', logo: '' }));
  expect(await saveDetectedHostOS('h', 'Debian')).toBeNull();
  await saveHost(input({ id: 'letter', logo: '' }));
  expect(await saveDetectedHostOS('letter', 'Debian')).toMatchObject({ detectedOS: 'Debian', logo: '' });
  expect(await saveDetectedHostOS('switch', 'IOS')).toBeNull();
  expect(await saveDetectedHostOS('h', ' ')).toBeNull();
});

test.each([
  ['Kali GNU/Linux Rolling', 'kali'],
  ['Debian GNU/Linux 12', 'debian'],
  ['AlmaLinux 9', 'alinux'],
  ['RHEL', 'redhat'],
  ['Raspbian GNU/Linux', 'linux'],
  ['FreeBSD', undefined],
])('%s has the logo %s', (system, logo) => expect(resolveDetectedOSLogo(system)).toBe(logo));

test('how a host is logged in to', async () => {
  const proxy = {
    id: 'p',
    name: 'p',
    type: 'http' as const,
    address: 'p',
    port: 1,
    username: '',
    password: 'secret',
  };
  await writeNetworkProxy(database, { ...proxy, createdAt: 1, updatedAt: 1 });
  const behindProxy = { connectMode: 'proxy', proxyId: 'p' } as const;
  const manual = await saveHost(
    input({ username: ' root ', password: 'pw', otpEnabled: true, otpSecret: 'seed', ...behindProxy }),
  );
  expect(await resolveHostAuthentication(manual)).toEqual({
    username: 'root',
    authType: 'password',
    password: 'pw',
    passwordAuth: false,
    networkProxy: { ...proxy, createdAt: 1, updatedAt: 1 },
    otpSecret: 'seed',
  });
  const open = await saveHost(input({ authMode: 'passwordless' }));
  expect(await resolveHostAuthentication(open)).toMatchObject({ password: '', passwordAuth: true });

  const login = {
    id: 'login',
    name: 'login',
    username: ' me ',
    authType: 'password',
    password: 'shared',
  } as const;
  await saveCredential(login);
  const shared = await saveHost(input({ authMode: 'credential', credentialId: 'login' }));
  const authentication = await resolveHostAuthentication(shared);
  expect(authentication).toMatchObject({ username: 'me', password: 'shared', networkProxy: null });
  expect(authentication).not.toHaveProperty('passwordAuth');
  await saveCredential({ ...login, authType: 'sshAgent' });
  await expect(resolveHostAuthentication(shared)).rejects.toThrow('errors:ssh.sshAgentUnavailable');
  await expect(deleteCredential('login')).rejects.toThrow('errors:ssh.credentialInUse');
  await saveHost(input({ id: shared.id }));
  await deleteCredential('login');
  await expect(resolveHostAuthentication(shared)).rejects.toThrow('errors:ssh.credentialMissing');
  await database.run('DELETE FROM network_proxies');
  await expect(resolveHostAuthentication(manual)).rejects.toThrow('networkProxies:missing');
});

test('a host can be renamed while its password is unreadable, and keeps it', async () => {
  await saveHost(input({ id: 'h', password: 'pw' }));
  await database.run(`UPDATE secrets SET sealed = 'sealed:v1:damaged'`);
  await saveHost(input({ id: 'h', name: 'renamed' }));
  await expect(getHostSecrets('h')).rejects.toMatchObject({ code: 'secret_lost' });
  const renamed = await saveHost(input({ id: 'h' }));
  // The connection asks for it.
  expect(await resolveHostAuthentication(renamed)).toMatchObject({
    authType: 'password',
    password: undefined,
  });
  expect(await resolveHostAuthentication({ ...renamed, authMode: 'passwordless' })).toMatchObject({
    password: '',
  });
  await saveHost(input({ id: 'h', password: 'typed again' }));
  expect(await getHostSecrets('h')).toEqual({ password: 'typed again' });
});
