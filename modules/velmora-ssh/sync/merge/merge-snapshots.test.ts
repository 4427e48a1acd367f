import { expect, test } from 'vitest';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { type Choices, mergeSnapshots } from './merge-snapshots.ts';

const times = { createdAt: 1, updatedAt: 1 };
const host = (id: string, changes: object = {}): SyncRecord => ({
  id,
  name: id,
  address: `${id}.example`,
  port: 22,
  groupId: '',
  orderIndex: 0,
  ...times,
  ...changes,
});
const library = (changes: Partial<SyncData> = {}): SyncData => ({
  version: '1',
  exportedAt: 1,
  networkProxies: [],
  hosts: [],
  credentials: [],
  hostGroups: [],
  snippets: [],
  snippetGroups: [],
  portForwards: [],
  terminalThemes: [],
  sftpFavoritePaths: [],
  assetLogos: [],
  settings: {},
  ...changes,
});

function merge(base: SyncData, local: SyncData, remote: SyncData, choices: Choices = {}) {
  const result = mergeSnapshots({ snapshots: [base] }, local, remote, choices);
  return 'data' in result ? result.data : result.conflicts;
}
const merged = (...sides: Parameters<typeof merge>): SyncData => {
  const result = merge(...sides);
  if (Array.isArray(result)) throw new Error(`Asks: ${JSON.stringify(result)}`);
  return result;
};

test('what only one side has changed is taken from it', () => {
  const groups = (...ids: string[]) => ids.map((id) => ({ id, name: id }));
  const base = library({ hosts: ['a', 'b', 'c', 'd'].map((id) => host(id)), hostGroups: groups('x', 'y') });
  const local = library({
    hostGroups: groups('x', 'y'),
    hosts: [
      host('a', { name: 'local' }),
      host('c', { orderIndex: 5, updatedAt: 9 }),
      host('d'),
      host('new-1'),
    ],
  });
  const remote = library({
    hosts: [
      host('a', { groupId: 'g', updatedAt: 7 }),
      host('b'),
      host('c', { name: 'remote' }),
      host('new-2'),
    ],
    hostGroups: groups('y', 'x', 'g'),
  });
  const result = merged(base, local, remote);
  expect(result.hostGroups).toEqual(groups('y', 'x', 'g'));
  expect(result.hosts).toEqual([
    host('a', { name: 'local', groupId: 'g', updatedAt: 7 }),
    host('c', { name: 'remote', orderIndex: 5, updatedAt: 9 }),
    host('new-1'),
    host('new-2'),
  ]);
});

test('a field that was null for one client and is missing for another has not changed', () => {
  const unset = { environment: null, remark: null };
  const base = library({ hosts: [host('a', unset), host('b', unset)] });
  const local = library({ hosts: [host('a', { name: 'local' }), host('b')] });
  const remote = library({ hosts: [host('a', { environment: { STAGE: 'test' }, remark: null })] });
  expect(merged(base, local, remote).hosts).toEqual([
    host('a', { name: 'local', environment: { STAGE: 'test' } }),
  ]);
});

test('a move counts as a change, also one out of all groups', () => {
  const base = library({ hosts: [host('a', { groupId: 'g', detectedOS: 'linux' })] });
  const { groupId, detectedOS, ...free } = base.hosts[0] as SyncRecord;
  const renamed = library({ hosts: [{ ...(base.hosts[0] as SyncRecord), name: 'new' }] });
  expect(merged(base, library({ hosts: [free] }), renamed).hosts).toEqual([{ ...free, name: 'new' }]);
  expect(merge(base, library({ hosts: [host('a')] }), library())).toMatchObject([
    { key: 'hosts/a', remoteDeleted: true },
  ]);
});

test('the user decides about records that both sides have changed, without seeing a secret', () => {
  const base = library({ hosts: [host('a', { password: 'old' }), host('b'), host('same')] });
  const local = library({
    hosts: [
      host('a', { name: 'mine', password: 'SECRET-1', remark: 'rack 4', groupId: 'l' }),
      host('same', { port: 2 }),
    ],
    hostGroups: [{ id: 'l', name: 'Lab' }],
  });
  const favorite = { id: 'f', scope: 'host:b', path: '/srv', label: 'srv', ...times };
  const remote = library({
    hosts: [
      host('a', { password: 'SECRET-2', groupId: 'o' }),
      host('b', { port: 23, remark: 'moved' }),
      host('same', { port: 2 }),
    ],
    sftpFavoritePaths: [favorite],
    hostGroups: [{ id: 'o', name: 'Office' }],
  });
  base.sftpFavoritePaths = [favorite];
  const conflicts = merge(base, local, remote);
  expect(conflicts).toEqual([
    {
      key: 'hosts/a',
      kind: 'hosts',
      name: 'mine',
      relatedCount: 0,
      fields: ['groupId', 'password'],
      digest: expect.any(String),
      localDetails: { name: 'mine', address: 'a.example', port: 22, groupId: 'Lab' },
      remoteDetails: { name: 'mine', address: 'a.example', port: 22, groupId: 'Office' },
      localDeleted: false,
      remoteDeleted: false,
    },
    expect.objectContaining({
      ...{ key: 'hosts/b', relatedCount: 1, localDeleted: true, remoteDeleted: false },
      remoteDetails: { name: 'b', address: 'b.example', port: 23, remark: 'moved' },
    }),
  ]);
  expect(merge(base, local, remote, { 'hosts/a': 'local' })).toEqual(conflicts);
  // An answer to another secret would be one to another question.
  const changed = remote.hosts.map((each) => ({ ...each, ...(each.id === 'a' && { password: 'SECRET-3' }) }));
  expect(merge(base, local, { ...remote, hosts: changed })).not.toEqual(conflicts);

  const kept = merged(base, local, remote, { 'hosts/a': 'local', 'hosts/b': 'remote' });
  expect(kept.hosts.map(({ id, password }) => [id, password])).toEqual([
    ['a', 'SECRET-1'],
    ['same', undefined],
    ['b', undefined],
  ]);
  expect(kept.sftpFavoritePaths).toEqual([favorite]);
  const gone = merged(base, local, remote, { 'hosts/a': 'remote', 'hosts/b': 'local' });
  expect(gone.hosts.map(({ id, password }) => [id, password])).toEqual([
    ['a', 'SECRET-2'],
    ['same', undefined],
  ]);
  expect(gone.sftpFavoritePaths).toEqual([]);
});

test('different parts of a record are joined, secrets too', () => {
  const record = { password: 'old', otpSecret: 'seed', remark: 'rack 4' };
  const base = library({
    hosts: [host('a', record)],
    credentials: [{ id: 'c', name: 'c', passphrase: 'x' }],
  });
  const local = library({
    hosts: [host('a', { ...record, password: 'new', otpSecret: 'new seed' })],
    credentials: [{ id: 'c', name: 'c', passphrase: 'local' }],
  });
  const remote = library({
    hosts: [host('a', { ...record, remark: 'rack 5', jumpHostIds: ['j'] })],
    credentials: [{ id: 'c', name: 'renamed', passphrase: 'x' }],
  });
  expect(merged(base, local, remote)).toMatchObject({
    hosts: [{ password: 'new', otpSecret: 'new seed', remark: 'rack 5', jumpHostIds: ['j'] }],
    credentials: [{ name: 'renamed', passphrase: 'local' }],
  });
  // A login is one part, and each of its secrets is asked about.
  for (const field of ['password', 'otpSecret', 'passphrase', 'privateKey']) {
    const having = (value: string) => library({ hosts: [host('a', { [field]: value })] });
    expect(merge(having('old'), having('mine'), having('yours'))).toMatchObject([{ fields: [field] }]);
    expect(merge(having('old'), library(), having('yours'))).toMatchObject([{ fields: [field] }]);
  }
});

test('what a user has decided on one side is newer than a change that knows nothing of it', () => {
  const [chosen, changed] = [host('a'), host('a', { remark: 'by another' })];
  const base = library({ hosts: [chosen, host('b')], settings: { terminal: { size: 1 } } });
  const local = library({ hosts: [changed], settings: { terminal: { size: 2 } } });
  const ask = (...decisions: { key: string; fields: string[] }[]) => {
    const past = { snapshots: [base], decided: { remote: decisions } };
    const result = mergeSnapshots(past, local, base, {});
    return 'conflicts' in result ? result.conflicts.map(({ key }) => key) : [];
  };
  expect(ask()).toEqual([]);
  expect(ask({ key: '*', fields: [] })).toEqual(['hosts/a', 'hosts/b', 'settings']);
  expect(ask({ key: 'hosts/b', fields: [] }, { key: 'hosts/a', fields: ['name'] })).toEqual(['hosts/b']);
  expect(ask({ key: 'hosts/a', fields: ['remark'] })).toEqual(['hosts/a']);
  // So the next ones learn of each answer.
  const remote = library({
    hosts: [host('a', { remark: 'by a third' }), host('b')],
    settings: base.settings ?? null,
  });
  const answered = mergeSnapshots({ snapshots: [base] }, local, remote, { 'hosts/a': 'remote' });
  expect(answered).toMatchObject({ decided: [{ key: 'hosts/a', fields: ['remark'] }] });
});

test('a credential that only a bastion uses comes back when the other side has deleted it', () => {
  const credentials = [{ id: 'c', name: 'Key', ...times }];
  const using = (credentialId: string) => ({ zorvane: { profiles: [{ id: 'x', credentialId }] } });
  const base = library({ credentials, settings: using('') });
  const result = merged(
    base,
    library({ settings: using('') }),
    library({ credentials, settings: using('c') }),
  );
  expect(result.credentials).toEqual(credentials);
});

test.each([
  ['credentialId', 'address'],
  ['password', 'address'],
  ['username', 'address'],
  ['password', 'port'],
  ['password', 'protocol'],
  ['credentialId', 'authMode'],
])('a new %s is not used with another %s for which nobody has chosen it', (field, other) => {
  const using = (value: string, changes = {}) =>
    library({ hosts: [host('a', { [field]: value, ...changes })] });
  const moved = using('old', { [other]: 'other' });
  expect(merge(using('old'), using('new'), moved)).toMatchObject([{ key: 'hosts/a' }]);
});

test('what the other side has begun to use comes back', () => {
  const credential = { id: 'c', name: 'Key', ...times };
  const proxy = { id: 'p', name: 'Proxy', type: 'http', address: 'proxy.example', port: 1, ...times };
  const tree = [{ id: 'g', name: 'Outer', children: [{ id: 'inner', name: 'Inner' }] }];
  const favourites = ['jump', 'unused'].map((id) => ({ id, scope: `host:${id}`, path: '/srv', ...times }));
  const base = library({
    credentials: [credential],
    networkProxies: [proxy],
    hostGroups: tree,
    hosts: [host('jump'), host('unused')],
    sftpFavoritePaths: favourites,
  });
  const remote = library({
    ...base,
    hosts: [
      ...base.hosts,
      host('new', { credentialId: 'c', proxyId: 'p', groupId: 'inner', jumpHostIds: ['jump'] }),
    ],
  });
  // A host can be deleted in use: there the user is asked.
  expect(merge(base, library(), remote)).toMatchObject([
    { key: 'hosts/jump', localDeleted: true, remoteDetails: { usedBy: 'new' } },
  ]);
  const result = merged(base, library(), remote, { 'hosts/jump': 'remote' });
  expect(result.credentials).toEqual([credential]);
  expect(result.networkProxies).toEqual([proxy]);
  expect(result.hostGroups).toEqual(tree);
  expect(result.hosts.map(({ id }) => id).sort()).toEqual(['jump', 'new']);
  expect(result.sftpFavoritePaths).toEqual(favourites.slice(0, 1));
  expect(merged(base, library(), remote, { 'hosts/jump': 'local' }).hosts).toMatchObject([{ id: 'new' }]);

  // A rule that the deleting side has left behind keeps nothing alive.
  const rule = { id: 'r', hostId: 'jump', ...times };
  const before = library({ hosts: [host('jump')], portForwards: [rule] });
  expect(merged(before, library({ portForwards: [rule] }), before).hosts).toEqual([]);
});

test('a host that the user lets go stays away, whatever has begun to use it', () => {
  const base = library({ hosts: [host('a')] });
  const local = library({
    hosts: [host('a', { name: 'mine' })],
    portForwards: [{ id: 'r', hostId: 'a', ...times }],
  });
  expect(merged(base, local, library(), { 'hosts/a': 'remote' })).toMatchObject({
    hosts: [],
    portForwards: [],
  });
  expect(merged(base, local, library(), { 'hosts/a': 'local' }).hosts).toEqual(local.hosts);
});

test('the same folder is a favourite of each host, and one where both sides have marked it', () => {
  const favourite = (id: string, hostId: string) => ({ id, scope: `host:${hostId}`, path: '/srv', ...times });
  const base = library({ hosts: [host('a'), host('b')] });
  const local = library({ ...base, sftpFavoritePaths: [favourite('1', 'a')] });
  const remote = library({ ...base, sftpFavoritePaths: [favourite('2', 'b')] });
  expect(merged(base, local, remote).sftpFavoritePaths).toEqual([favourite('1', 'a'), favourite('2', 'b')]);
  const same = library({ ...base, sftpFavoritePaths: [favourite('3', 'a')] });
  expect(merged(base, local, same).sftpFavoritePaths).toHaveLength(1);
});

test('sides that have joined each other before disagree only about what is new since', () => {
  const [mine, yours] = [{ name: 'mine' }, { name: 'yours' }];
  const all = (a: object, b: object, terminal: object) =>
    library({ hosts: [host('a', a), host('b', b)], settings: { terminal } });
  const origin = all({}, {}, {});
  const made = host('made');
  const snapshots = [
    all(mine, {}, { size: 2 }),
    { ...all({}, yours, { bell: true }), hosts: [...all({}, yours, {}).hosts, made] },
  ];
  const local = all(mine, { name: 'newer' }, { size: 2, bell: false });
  const remote = all({ name: 'newest' }, yours, { size: 3, bell: true });
  remote.hosts.push(made);
  const result = mergeSnapshots({ snapshots, origin }, local, remote, {});
  expect(result).toMatchObject({
    data: {
      hosts: [{ name: 'newest' }, { name: 'newer' }],
      settings: { terminal: { size: 3, bell: false } },
    },
  });
  // When both were asked about a record before, and have chosen differently, it is still open.
  const asked = mergeSnapshots(
    { snapshots: [all(mine, {}, {}), all(yours, {}, {})], origin },
    all(mine, {}, {}),
    all(yours, {}, {}),
    {},
  );
  expect(asked).toMatchObject({ conflicts: [{ key: 'hosts/a' }] });
  // Without a known past nothing counts as deleted.
  const strangers = mergeSnapshots(
    { snapshots: [] },
    library({ hosts: [host('a')] }),
    library({ hosts: [host('b')] }),
    {},
  );
  expect(strangers).toMatchObject({ data: { hosts: [{ id: 'a' }, { id: 'b' }] } });
});

test('groups that were put below each other, and a name given twice, are asked about', () => {
  const base = library({
    hostGroups: [
      { id: 'x', name: 'X' },
      { id: 'y', name: 'Y' },
    ],
    hosts: [host('a'), host('b')],
  });
  const below = (outer: string, inner: string) => [
    { id: outer, name: outer.toUpperCase(), children: [{ id: inner, name: inner.toUpperCase() }] },
  ];
  const local = library({ hostGroups: below('x', 'y'), hosts: [host('a', { customId: 'web' }), host('b')] });
  const remote = library({ hostGroups: below('y', 'x'), hosts: [host('a'), host('b', { customId: 'Web' })] });
  const keys = ['hostGroups/x/place', 'hosts/customId/web'];
  expect(merge(base, local, remote)).toMatchObject(keys.map((key) => ({ key })));
  for (const side of ['local', 'remote'] as const) {
    const result = merged(base, local, remote, Object.fromEntries(keys.map((key) => [key, side])));
    const chosen = { local, remote }[side];
    expect(result.hostGroups).toEqual(chosen.hostGroups);
    expect(result.hosts.map(({ customId }) => customId)).toEqual(
      chosen.hosts.map(({ customId }) => customId),
    );
  }
});

test('a changed proxy reaches its hosts, and the copy in them changes nothing back', () => {
  const proxy = (address: string) => ({
    id: 'p',
    name: 'Proxy',
    type: 'http',
    address,
    port: 1,
    username: '',
    password: 'pw',
    ...times,
  });
  const using = (address: string, changes = {}) =>
    host('a', {
      proxyId: 'p',
      connectMode: 'proxy',
      proxyType: 'http',
      proxyAddress: address,
      proxyPort: 1,
      proxyUsername: '',
      proxyPassword: 'pw',
      ...changes,
    });
  const base = library({ networkProxies: [proxy('old')], hosts: [using('old')] });
  const local = library({ networkProxies: [proxy('new')], hosts: [using('new')] });
  const remote = library({ networkProxies: [proxy('old')], hosts: [using('old', { name: 'renamed' })] });
  const result = merged(base, local, remote);
  expect(result.networkProxies).toEqual([proxy('new')]);
  expect(result.hosts).toEqual([using('new', { name: 'renamed' })]);

  // A client that knows no separate proxies has changed the copy.
  const { networkProxies, terminalThemes, sftpFavoritePaths, assetLogos, ...old } = library({
    hosts: [using('third')],
  });
  const theme = { id: 't', name: 'Theme', ...times };
  const later = merged(base, library({ ...base, terminalThemes: [theme] }), old);
  expect(later.networkProxies).toEqual([proxy('old'), { ...proxy('third'), id: 'proxy-a', name: 'a 代理' }]);
  expect(later.hosts).toEqual([using('third', { proxyId: 'proxy-a' })]);
  expect(later.terminalThemes).toEqual([theme]);
  const open = merged(base, base, { ...old, hosts: [using('old', { proxyPassword: '' })] });
  expect(open.hosts).toMatchObject([{ proxyId: 'proxy-a', proxyPassword: '' }]);
});

test('settings are joined name by name, and records in them one by one', () => {
  const profile = (id: string, name = id) => ({ id, name });
  const settings = (changes: object) => library({ settings: { updatedAt: 1, ...changes } });
  const base = settings({ appearance: { theme: 'auto', language: 'en' }, ai: { profiles: [profile('a')] } });
  const local = settings({
    appearance: { theme: 'dark', language: 'en' },
    ai: { profiles: [profile('a'), profile('b')] },
  });
  const remote = settings({
    appearance: { theme: 'auto', language: 'zh' },
    ai: { profiles: [profile('a', 'renamed'), profile('c')] },
    privacy: { telemetryEnabled: false },
  });
  expect(merged(base, local, remote).settings).toEqual({
    updatedAt: 1,
    appearance: { theme: 'dark', language: 'zh' },
    ai: { profiles: [profile('a', 'renamed'), profile('b'), profile('c')] },
    privacy: { telemetryEnabled: false },
  });
  const other = settings({ ...base.settings, appearance: { theme: 'light', language: 'en' } });
  expect(merge(base, local, other)).toMatchObject([{ key: 'settings', fields: ['appearance.theme'] }]);
  expect(merged(base, local, other, { settings: 'remote' }).settings).toMatchObject({
    appearance: { theme: 'light' },
  });
  expect(merged(base, local, library({ settings: null })).settings).toEqual(local.settings);

  const bastion = (id: string) =>
    settings({ ai: base.settings?.ai, zorvane: { activeProfileId: id, profiles: [profile(id)] } });
  const both = merged(settings({}), bastion('x'), bastion('y')).settings?.zorvane;
  expect(both).toEqual({ activeProfileId: 'y', profiles: [profile('x'), profile('y')] });
  // What a terminal shows goes to the service in use.
  const assistant = (id: string) =>
    settings({ ai: { builtin: { activeProfileId: id, profiles: [profile(id)] } } });
  expect(merge(settings({}), assistant('x'), assistant('y'))).toMatchObject([
    {
      localDetails: { 'ai.builtin.activeProfileId': 'x' },
      remoteDetails: { 'ai.builtin.activeProfileId': 'y' },
    },
  ]);
  const edited = (name: string, ...others: object[]) =>
    settings({
      zorvane: {
        profiles: [{ ...profile('x', name), apiToken: `SECRET-${name}`, sshPort: name.length }, ...others],
      },
    });
  expect(merge(bastion('x'), edited('one'), edited('three'))).toMatchObject([
    {
      fields: ['zorvane.profiles', 'apiToken'],
      localDetails: { 'zorvane.profiles': 'one · 3' },
      remoteDetails: { 'zorvane.profiles': 'three · 5' },
    },
  ]);
  const signedIn = (apiToken: string) =>
    settings({ zorvane: { profiles: [{ ...profile('x'), apiToken, apiTokenId: `id of ${apiToken}` }] } });
  expect(merged(signedIn('old'), signedIn('here'), signedIn('there')).settings).toEqual(
    signedIn('there').settings,
  );
  // The answer is about what both have changed, and gives up nothing else.
  const withNew = edited('two', profile('new'));
  const answered = merged(bastion('x'), edited('one'), withNew, { settings: 'local' }).settings;
  expect(answered).toMatchObject({ zorvane: { profiles: [{ name: 'one' }, { name: 'new' }] } });

  const renamed = settings({ ai: { profiles: [profile('a', 'renamed')] } });
  const replaced = settings({ ai: { profiles: [profile('b')] } });
  expect(merge(base, renamed, replaced)).toMatchObject([{ key: 'settings', fields: ['ai.profiles'] }]);
  // It tells only of what is to be decided.
  expect(merge(bastion('x'), edited('one'), bastion('y'))).toMatchObject([
    { localDetails: { 'zorvane.profiles': 'one' }, remoteDetails: { 'zorvane.profiles': '' } },
  ]);

  const rules = (...patterns: string[]) =>
    settings({ terminal: { rules: patterns.map((pattern) => ({ pattern })) } });
  const joined = merged(rules('a', 'b', 'b'), rules('a', 'b', 'b', 'mine'), rules('A', 'b', 'b', 'theirs'));
  expect(joined.settings).toEqual(rules('A', 'b', 'b', 'mine', 'theirs').settings);
  // The first one that matches counts, so an edited one keeps its place.
  const edit = merged(rules('a', 'b'), rules('mine', 'b'), rules('a', 'b', 'theirs'));
  expect(edit.settings).toEqual(rules('mine', 'b', 'theirs').settings);
});

test('a logo that a connection has found stands beside an edit, and holds up no deletion', () => {
  const base = library({ hosts: [host('a'), host('b')] });
  const found = { logo: 'ubuntu', detectedOS: 'Ubuntu' };
  const local = library({ hosts: [host('a', found), host('b', found)] });
  const edited = host('a', { name: 'renamed' });
  expect(merged(base, local, library({ hosts: [edited] })).hosts).toEqual([{ ...edited, ...found }]);
});
