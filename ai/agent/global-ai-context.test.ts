/*
 * Checks what the assistant is told of saved hosts and of a bastion's assets, and that logins are
 * only given out one by one. Both tests share one database, so hosts saved by the first are still
 * there in the second. The second swaps the installed bastion as it goes, so its steps depend on
 * their order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AIGlobalHost } from '#contract/ssh/agent.ts';
import type { BastionAssetNode } from '#contract/ssh/bastion.ts';
import type { Host, HostInput } from '#core/hosts/host.ts';
import { createHostGroup } from '#core/hosts/host-group-store.host.ts';
import { saveHost } from '#core/hosts/host-store.host.ts';
import { i18n } from '#core/localization/i18n.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import {
  loadLocalAIMentionTargets,
  zorvaneAIMentionTargets,
} from '#hosts/assistant-hosts/load-mention-targets.ts';
import { type Bastion, installBastions } from '#hosts/bastion.ts';
import { findAssistantLogin } from '#session/assistant-login.ts';
import { unknownAssets } from '#session/bastion/instance-assets.ts';
import { loadGlobalAIContext } from './global-ai-context.ts';

let data: TestDatabase;

beforeAll(async () => {
  data = await startTestDatabase();
  // The expected texts below, such as "1 host", are English.
  await i18n.changeLanguage('en-US');
});
afterAll(() => data.remove());

/**
 * Nobody keeps the controller, so this signal can't be aborted.
 */
const never = new AbortController().signal;

/**
 * `more` is spread last, so it can replace each default.
 */
const add = (name: string, more: Partial<HostInput> = {}) =>
  saveHost({ name, address: '127.0.0.1', port: 22, authMode: 'manual', username: 'root', ...more });

// Three cases: `web` lies in a nested group, `lost` names a group and a jump host that don't
// exist, and `switch` speaks telnet.
test('the assistant gets a list of every SSH host, and their logins one by one', async () => {
  const region = await createHostGroup('Europe');
  const rack = await createHostGroup('Rack', region.id);
  const idle = await createHostGroup('Switches');
  const web = await add('web', {
    groupId: rack.id,
    password: 'pw',
    environment: { API_TOKEN: 'planted-token' },
    remark: ' Ana knows ',
  });
  const lost = await add('lost', { groupId: 'gone', connectMode: 'jump', jumpHostIds: ['deleted'] });
  await add('switch', { groupId: idle.id, protocol: 'telnet' });

  const { globalHosts, warnings } = await loadGlobalAIContext(true);
  const targets = await loadLocalAIMentionTargets();
  expect(warnings).toEqual([]);
  // Compares the whole list, so the telnet host and its group must be absent. Europe counts one
  // host though `web` lies in Rack below it, and `lost` is listed without any group.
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
  });
  // No saved group has the id "gone": it stays as the only group id, and without a path there is
  // no search text.
  const withoutWay = globalHosts.find(({ id }) => id === lost.id);
  expect(withoutWay).toMatchObject({ groupIds: ['gone'] });
  expect(withoutWay).not.toHaveProperty('searchText');

  // Neither what is listed nor what a screen shows has secrets in it.
  const listed = JSON.stringify([globalHosts, targets]);
  // The quotes around pw keep the pattern from matching those two letters inside a longer word.
  expect(listed).not.toMatch(/"pw"|planted-token/);
  // Taken before the host is changed below, so it still describes port 22.
  const told = globalHosts.find(({ id }) => id === web.id) as AIGlobalHost;
  expect(await findAssistantLogin(told, never)).toMatchObject({
    connection: { host: '127.0.0.1', password: 'pw', cols: 92, rows: 28 },
    environment: { API_TOKEN: 'planted-token' },
  });
  // The missing jump host shows only when the login is wanted. Listing the same host gave no
  // warning.
  await expect(findAssistantLogin(withoutWay as AIGlobalHost, never)).rejects.toThrow(
    'jump host does not exist',
  );
  // What the user allows there is meant for the server that he was told of.
  const saved = saveHost({ ...web, port: 2222, password: 'for that one' });
  // The save isn't awaited yet, and still the login has to be refused: port 22 was told, 2222 is
  // being saved.
  await expect(findAssistantLogin(told, never)).rejects.toThrow('another server');
  // Lets the write end before the test does, and so before the database is removed.
  await saved;
});

test('assets of an instance join them, and its failure only adds a warning', async () => {
  // The cast allows for an asset with only the fields that matter here.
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
  const empty = { key: 'e', title: 'Empty', isLeaf: false, children: [] } as unknown as BastionAssetNode;
  const bastion = {
    id: 'p',
    label: 'Office',
    port: 2022,
    isConnected: true,
    // The nodes are known at once, so the context has them without waiting for `loadAssets`.
    known: () => ({ ...unknownAssets, nodes: [folder, empty, asset('loose')] }),
    loadAssets: async () => [folder, empty, asset('loose')],
    openSession: () => '',
    assetHost: ({ id, title }) => ({ id: `zorvane:p:${id}`, name: title }) as Host,
  } as Bastion;

  installBastions(async () => bastion);
  const { globalHosts } = await loadGlobalAIContext(false);
  // The empty folder yields no target, while an asset outside any folder is listed like the
  // others.
  expect(zorvaneAIMentionTargets(bastion, bastion.known())?.map(({ key }) => key)).toEqual([
    'zorvane:group:p:f',
    'zorvane:host:p:zorvane:p:db',
    'zorvane:host:p:zorvane:p:loose',
  ]);
  // The address is the instance's label. The asset's own address can only be searched for, joined
  // with its folder and user name.
  expect(globalHosts.find(({ name }) => name === 'db')).toMatchObject({
    address: 'Office',
    groupIds: ['f'],
    searchText: 'Folder 127.0.2.1 ops',
  });

  // Has no nodes but an error, the one combination for which listing a connected bastion throws.
  const failing = {
    ...bastion,
    known: () => ({ ...unknownAssets, error: 'down' }),
    loadAssets: () => Promise.reject(new Error('down')),
  };
  // Without a connection the list is empty before the error is even looked at, so there is no
  // warning.
  installBastions(async () => ({ ...failing, isConnected: false }));
  expect(await loadGlobalAIContext(false)).toMatchObject({ warnings: [] });
  // Null means that the assets aren't known yet; after a failure the list is empty instead.
  expect(zorvaneAIMentionTargets(bastion, unknownAssets)).toBeNull();
  expect(zorvaneAIMentionTargets(failing, failing.known())).toEqual([]);

  installBastions(async () => failing);
  const without = await loadGlobalAIContext(false);
  // Exactly one warning: the saved hosts could still be read.
  expect(without.warnings).toEqual([expect.stringMatching(/^Zorvane：/)]);
  // `every` also holds for an empty list, so the length has to be checked as well.
  expect(without.globalHosts.every(({ source }) => source === 'local')).toBe(true);
  expect(without.globalHosts.length).toBeGreaterThan(0);
});
