import { afterAll, beforeAll, expect, test } from 'vitest';
import { getActiveBuiltinProfile } from '#ai/settings/ai-settings.ts';
import { saveAISettings } from '#ai/settings/ai-settings-store.host.ts';
import { getAISettings } from '#ai/settings/stored-ai-settings.ts';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { saveCredential } from '#core/credentials/credential-store.host.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { requireSoundRecords } from '#core/database/sound-records.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { createHostGroup } from '#core/hosts/host-group-store.host.ts';
import { getHost, getHostSecrets, saveHost } from '#core/hosts/host-store.host.ts';
import { saveSFTPFavoritePath } from '#core/hosts/sftp-favorites.host.ts';
import { saveNetworkProxy } from '#core/network-proxies/network-proxy-store.host.ts';
import { savePortForward } from '#core/port-forwards/port-forward-store.host.ts';
import { createSnippetGroup } from '#core/snippets/snippet-group-store.host.ts';
import { saveSnippet } from '#core/snippets/snippet-store.host.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { exportSyncData } from './export-sync-data.ts';
import { mendRecords } from './mend-records.ts';
import { mendedRecords } from './mended-records.ts';
import { replaceSyncData } from './replace-sync-data.ts';
import { isSyncDataEmpty, parseSyncData } from './sync-data-format.ts';
import { settingsForSyncExport, settingsForSyncImport } from './sync-settings-filter.ts';

let host: TestDatabase;
beforeAll(async () => {
  host = await startTestDatabase();
});
afterAll(() => host.remove());

const apply = async (data: SyncData) =>
  (await openVelmoraDatabase()).exclusiveTransaction((handle) => replaceSyncData(handle, data));
const lists = {
  hosts: [],
  credentials: [],
  hostGroups: [],
  snippets: [],
  snippetGroups: [],
  portForwards: [],
};
const empty: SyncData = {
  ...lists,
  version: '1',
  exportedAt: 1,
  networkProxies: [],
  terminalThemes: [],
  sftpFavoritePaths: [],
  assetLogos: [],
};
const withoutTime = ({ exportedAt, ...data }: SyncData) => data;

test('the whole library comes back from its snapshot, with every secret', async () => {
  const proxy = await saveNetworkProxy({
    name: 'Proxy',
    type: 'http',
    address: 'p.example',
    port: 8080,
    username: 'me',
    password: 'SECRET-proxy',
  });
  const credential = await saveCredential({
    name: 'Key',
    username: 'root',
    authType: 'password',
    password: 'SECRET-credential',
  });
  const group = await createHostGroup('Group');
  const saved = await saveHost({
    name: 'web',
    address: 'a',
    port: 22,
    authMode: 'manual',
    password: 'SECRET-host',
    otpSecret: 'SECRETOTP',
    startupCommand: 'SECRET-command',
    environment: { TOKEN: 'SECRET-environment' },
    connectMode: 'proxy',
    proxyId: proxy.id,
    groupId: group.id,
  });
  await saveHost({ name: 'db', address: 'b', port: 22, authMode: 'credential', credentialId: credential.id });
  await saveSFTPFavoritePath(`host:${saved.id}`, '/srv');
  const snippets = await createSnippetGroup('Snippets');
  await saveSnippet({ name: 'ls', content: 'ls', groupId: snippets.id } as never);
  await savePortForward({
    name: 'Rule',
    type: 'local',
    hostId: saved.id,
    localPort: 1,
    remoteHost: 'c',
    remotePort: 2,
  } as never);
  const ai = await getAISettings();
  const profiles = [{ ...getActiveBuiltinProfile(ai), id: 'own', presetId: '', apiKey: 'SECRET-ai' }];
  await saveAISettings({ ...ai, builtin: { ...ai.builtin, profiles } });
  const theme = { id: 'theme', updatedAt: 3, name: 'From another client' };
  const { networkProxies: [own] = [], ...others } = await exportSyncData();
  await apply({ ...others, terminalThemes: [theme], networkProxies: [{ ...own, newer: 1 } as SyncRecord] });
  await saveNetworkProxy(proxy);

  const data = parseSyncData(JSON.stringify(await exportSyncData()));
  requireSoundRecords(data);
  const wordy = { id: 'h', remark: 'x'.repeat(1_000_000) };
  expect(() => requireSoundRecords({ ...data, hosts: [wordy] })).toThrow('errors:sync.unsoundRecord');
  const text = JSON.stringify(data);
  for (const secret of ['proxy', 'credential', 'host', 'ai', 'command', 'environment'])
    expect(text).toContain(`SECRET-${secret}`);
  expect(data.hosts.find(({ name }) => name === 'web')).toMatchObject({
    proxyAddress: 'p.example',
    proxyPassword: 'SECRET-proxy',
  });
  expect(data.networkProxies).toMatchObject([{ newer: 1 }]);
  expect(isSyncDataEmpty(data)).toBe(false);

  await apply(empty);
  expect(isSyncDataEmpty(await exportSyncData())).toBe(true);
  expect(await getHost(saved.id)).toBeNull();
  await apply(data);
  expect(withoutTime(await exportSyncData())).toEqual(withoutTime(data));
  expect(await getHostSecrets(saved.id)).toEqual({ password: 'SECRET-host', otpSecret: 'SECRETOTP' });
  const database = await openVelmoraDatabase();
  const stored = await database.all('SELECT payload AS text FROM hosts UNION ALL SELECT value FROM app_kv');
  expect(JSON.stringify(stored)).not.toContain('SECRET');
});

test('what an older client leaves out stays, and a proxy that it has changed becomes one again', async () => {
  const before = await exportSyncData();
  const { networkProxies, terminalThemes, sftpFavoritePaths, assetLogos, settings, ...old } = before;
  const hosts = old.hosts.map((each) => (each.proxyId ? { ...each, proxyAddress: 'q.example' } : each));
  await apply({ ...old, hosts });
  const after = await exportSyncData();
  expect(after).toMatchObject({ terminalThemes, sftpFavoritePaths, settings });
  expect(after.networkProxies).toHaveLength(2);
  expect(after.networkProxies).toEqual(
    expect.arrayContaining([
      ...(networkProxies ?? []),
      expect.objectContaining({ address: 'q.example', password: 'SECRET-proxy' }),
    ]),
  );
  expect(after.hosts.find(({ name }) => name === 'web')).toMatchObject({ proxyAddress: 'q.example' });
});

test('what can be saved can be synced, and nothing else is stored', async () => {
  const login = { authType: 'password', password: 'p' } as const;
  const place = { address: 'a', port: 22 };
  const saves = [
    (text: string) => createHostGroup(text),
    (text: string) => createSnippetGroup(text),
    (text: string) => saveHost({ ...place, name: 'Notes', authMode: 'manual', remark: text }),
    (text: string) => saveCredential({ ...login, name: 'Key', username: text }),
    (text: string) => saveNetworkProxy({ ...place, name: text, type: 'http', username: '' }),
    (text: string) => saveSnippet({ name: text, content: text.repeat(9) }),
    (text: string) => savePortForward({ name: text, type: 'dynamic', hostId: 'h' }),
    (text: string) => saveSFTPFavoritePath('host:h', '/srv', text),
  ];
  for (const save of saves) {
    await save('x'.repeat(100_000));
    await expect(save('y'.repeat(100_001))).rejects.toThrow(/unsoundRecord|tooLarge/);
  }
  const long = 'x'.repeat(200_000);
  await saveHost({
    ...place,
    name: 'Long',
    authMode: 'manual',
    startupCommand: long,
    environment: { A: long },
  });
  let parentId = '';
  const deepen = async () => {
    parentId = (await createHostGroup('Level', parentId)).id;
  };
  for (let level = 0; level < 100; level++) await deepen();
  await expect(deepen()).rejects.toThrow('tooLarge');
  requireSoundRecords(parseSyncData(JSON.stringify(await exportSyncData())));
  await apply(empty);
});

test('null is nothing, as other clients write it', async () => {
  const times = { createdAt: 1, updatedAt: 1 };
  const host = { id: 'h', name: 'H', address: 'a', port: 22, environment: null, protocol: null, ...times };
  const snippet = { id: 's', name: 'S', content: '', groupId: null, order: null, ...times };
  const data = { ...empty, hosts: [host], snippets: [snippet] };
  requireSoundRecords(data);
  await apply(data);
  const shown = await getHost('h');
  expect([shown?.environment, shown?.protocol]).toEqual([undefined, 'ssh']);
  expect((await exportSyncData()).hosts).toEqual([host]);
});

test('a damaged record ends the export, so that no other device deletes it', async () => {
  const database = await openVelmoraDatabase();
  for (const [table, columns, values] of [
    ['terminal_themes', 'id, updatedAt, payload', `'x', 1, '{"SECRET'`],
    ['network_proxies', 'id, payload', `'x', '{"SECRET'`],
    ['snippet_groups', 'id, name, createdAt, updatedAt, payload', `'x', 'Servers', 1, 1, '{"SECRET'`],
  ]) {
    await database.run(`INSERT INTO ${table} (${columns}) VALUES (${values})`);
    await expect(exportSyncData()).rejects.toThrow('A stored record is damaged.');
    // One that was never synced is gone.
    await mendRecords(undefined);
    await exportSyncData();
  }
  expect(mendedRecords.get()).toEqual(['x', 'x', 'Servers']);
});

test('settings of a device neither leave it nor are overwritten', async () => {
  const local = {
    terminal: { fontSize: 20, localTerminalPath: null },
    appearance: { appMode: 'dark' },
    sftp: [],
  };
  const incoming = {
    terminal: { fontSize: 9, theme: 'x' },
    appearance: { language: 'en' },
    privacy: { a: 1 },
  };
  expect(settingsForSyncExport(local)).toEqual({ terminal: {}, appearance: {}, sftp: {}, ai: {} });
  expect(settingsForSyncImport(incoming, local)).toEqual({
    terminal: { theme: 'x', fontSize: 20, localTerminalPath: null },
    appearance: { language: 'en', appMode: 'dark' },
    privacy: { a: 1 },
    sftp: {},
    ai: {},
  });
  const database = await openVelmoraDatabase();
  await setJSONValue(database, 'settings_shared', local);
  for (const settings of [null, undefined]) await apply({ ...empty, ...(settings === null && { settings }) });
  expect((await exportSyncData()).settings).toMatchObject({ terminal: {} });
});

test.each<[unknown, string]>([
  ['no JSON', 'errors:sync.invalidData'],
  [[], 'errors:sync.invalidData'],
  [{ ...lists }, 'networkProxies:upgrade'],
  [{ ...lists, version: '3' }, 'networkProxies:upgrade'],
  [{ ...lists, version: '2' }, 'errors:sync.invalidArray'],
  [{ ...lists, version: '1', snippets: {} }, 'errors:sync.invalidArray'],
  [{ ...lists, version: '1', terminalThemes: {} }, 'errors:sync.invalidThemes'],
  [{ ...lists, version: '1', sftpFavoritePaths: null }, 'errors:sync.invalidArray'],
  [{ ...lists, version: '1', settings: [] }, 'errors:sync.invalidSettings'],
  [{ ...lists, version: '1', assetLogos: {} }, 'errors:sync.invalidLogos'],
  [{ ...lists, version: '1', hosts: [{ id: 'h', logo: 5 }] }, 'errors:sync.unsoundRecord'],
  [{ ...lists, version: '1', snippets: [null] }, 'errors:sync.unsoundRecord'],
  [{ ...lists, version: '1', networkProxies: [{ id: 'p', name: 'P' }] }, 'errors:sync.unsoundRecord'],
  [
    { ...lists, version: '1', hostGroups: [{ id: 'g', name: 'G', children: [{ id: 'h' }] }] },
    'errors:sync.invalidArray',
  ],
  [
    { ...lists, version: '1', hostGroups: [{ id: 'g', name: 'G', children: [{ id: 'g', name: 'G' }] }] },
    'errors:sync.invalidArray',
  ],
])('%j is no snapshot', (data, key) => {
  const text = typeof data === 'string' ? data : JSON.stringify(data);
  expect(() => requireSoundRecords(parseSyncData(text))).toThrow(key);
});
