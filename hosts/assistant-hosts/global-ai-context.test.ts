/*
 * Checks what the assistant is offered to mention against what it gets to connect with, first for
 * saved hosts in a test database, then for a made-up instance. Both tests load the two sides
 * together and compare ids, paths and connection data. The database and the language are set up
 * once for all tests. The instance is installed for the whole module, so the second test replaces
 * it midway to try the unconnected case.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { loadSavedHosts } from '#ai/agent/load-saved-hosts.ts';
import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import type { BastionConnection } from '#contract/ssh/connection.ts';
import type { Host, HostInput } from '#core/hosts/host.ts';
import { createHostGroup } from '#core/hosts/host-group-store.host.ts';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { type Bastion, installBastions } from '#hosts/bastion.ts';
import {
  loadBastionAIHosts,
  loadLocalAIMentionTargets,
  loadZorvaneAIMentionTargets,
} from './global-ai-context.ts';

let data: TestDatabase;

beforeAll(async () => {
  data = await startTestDatabase();
  // The expected details hold translated text such as "1 host", so the language has to be fixed.
  await i18n.changeLanguage('en-US');
});
afterAll(() => data.remove());

/**
 * `more` comes last and so overrides the defaults, as the telnet host does with its protocol.
 */
const add = (name: string, more: Partial<HostInput> = {}) =>
  saveHost({ name, address: '127.0.0.1', port: 22, authMode: 'manual', username: 'root', ...more });

test('the assistant gets every SSH host ready to connect, and a text for those that are not', async () => {
  const region = await createHostGroup('Europe');
  const rack = await createHostGroup('Rack', region.id);
  const idle = await createHostGroup('Switches');
  const web = await add('web', { groupId: rack.id, password: 'pw', remark: ' Ana knows ' });
  // Neither its group nor its jump host exists: it must still be listed, but with an error in
  // place of a connection.
  const lost = await add('lost', { groupId: 'gone', connectMode: 'jump', jumpHostIds: ['deleted'] });
  // The only host in "Switches" is not an SSH host, so both it and its group must be missing from
  // the targets below.
  await add('switch', { groupId: idle.id, protocol: 'telnet' });

  const [targets, globalHosts] = await Promise.all([loadLocalAIMentionTargets(), loadSavedHosts(true)]);
  // An exact match: an entry too many fails as well. Europe holds no host itself and counts the
  // one in Rack.
  expect(Object.fromEntries(targets.map(({ key, detail }) => [key, detail]))).toEqual({
    [`local:group:${region.id}`]: 'Europe · 1 host',
    [`local:group:${rack.id}`]: 'Europe/Rack · 1 host',
    [`local:host:${web.id}`]: 'root@127.0.0.1:22 · Ana knows',
    [`local:host:${lost.id}`]: 'root@127.0.0.1:22',
  });
  expect(globalHosts.find(({ id }) => id === web.id)).toMatchObject({
    groupIds: [region.id, rack.id],
    searchText: 'Europe/Rack',
    remark: 'Ana knows',
    connection: { host: '127.0.0.1', password: 'pw', cols: 92, rows: 28 },
  });
  const withoutWay = globalHosts.find(({ id }) => id === lost.id);
  expect(withoutWay).toMatchObject({ groupIds: ['gone'] });
  expect(withoutWay).toHaveProperty('connectionError');
  // With an unknown group there is no path to search by.
  expect(withoutWay).not.toHaveProperty('searchText');

  // What a screen holds to show the list has no secrets in it.
  expect(JSON.stringify(targets)).not.toContain('"pw"');
});

test('the assistant gets the assets of a connected instance', async () => {
  const asset = (key: string): BastionAssetNode =>
    ({
      key,
      title: key,
      isLeaf: true,
      extra: { network: '127.0.2.1', username: 'ops', remark: '' },
    }) as BastionAssetNode;
  const folder = {
    key: 'f',
    title: 'Folder',
    isLeaf: false,
    children: [asset('db')],
  } as unknown as BastionAssetNode;
  // It must not show up among the targets, as it holds no assets.
  const empty = { key: 'e', title: 'Empty', isLeaf: false, children: [] } as unknown as BastionAssetNode;
  const bastion = {
    id: 'p',
    label: 'Office',
    port: 2022,
    isConnected: true,
    loadAssets: async () => [folder, empty, asset('loose')],
    assetHost: ({ id, title }) => ({ id: `zorvane:p:${id}`, name: title }) as Host,
    // One connection per asset in the order given, since the code under test pairs them by
    // position.
    buildConnections: async (assets) => assets.map(({ id }) => ({ zorvaneAssetId: id }) as BastionConnection),
  } as Bastion;

  installBastions(async () => bastion);
  const [targets, globalHosts] = await Promise.all([
    loadZorvaneAIMentionTargets(),
    loadBastionAIHosts(false),
  ]);
  // The order counts here: a folder comes right before its contents. The host keys contain
  // "zorvane:p" twice, because the id from `assetHost` already begins with it.
  expect(targets.map(({ key }) => key)).toEqual([
    'zorvane:group:p:f',
    'zorvane:host:p:zorvane:p:db',
    'zorvane:host:p:zorvane:p:loose',
  ]);
  // The address is the label of the instance. The asset's own network address is found in the
  // search text only.
  expect(globalHosts.find(({ name }) => name === 'db')).toMatchObject({
    address: 'Office',
    groupIds: ['f'],
    searchText: 'Folder 127.0.2.1 ops',
    connection: { zorvaneAssetId: 'db' },
  });

  // Loading would reject here, so the empty lists below also prove that an unconnected instance is
  // never asked for its assets.
  const failing = { ...bastion, loadAssets: () => Promise.reject(new Error('down')) };
  installBastions(async () => ({ ...failing, isConnected: false }));
  expect(await loadBastionAIHosts(false)).toEqual([]);
  expect(await loadZorvaneAIMentionTargets()).toEqual([]);
});
