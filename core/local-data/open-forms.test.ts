/*
 * Runs the stores of hosts, credentials, proxies, snippets, port forwards and groups against a
 * test database, to pin down what saving a form does when its record has changed meanwhile. Each
 * row of the table brings a form as it was opened, a change from elsewhere and one of its own. The
 * shared body takes that form through a silent merge, a conflict answered both ways, and a
 * deletion. The steps build on each other, as each starts from what the last one left stored.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ModuleRegistry } from '#contract/platform.ts';
import {
  deleteCredential,
  getCredential,
  getCredentialSecrets,
  saveCredential,
} from '#core/credentials/credential-store.host.ts';
import { createHostGroup, listHostGroups, updateHostGroup } from '#core/hosts/host-group-store.host.ts';
import { deleteHost, getHost, getHostSecrets, saveHost } from '#core/hosts/host-store.host.ts';
import { EditConflict, type Opened, shownLive } from '#core/local-data/edit-conflict.ts';
import {
  deleteNetworkProxy,
  getNetworkProxy,
  saveNetworkProxy,
} from '#core/network-proxies/network-proxy-store.host.ts';
import {
  deletePortForward,
  getPortForward,
  savePortForward,
} from '#core/port-forwards/port-forward-store.host.ts';
import {
  createSnippetGroup,
  listSnippetGroups,
  updateSnippetGroup,
} from '#core/snippets/snippet-group-store.host.ts';
import { deleteSnippet, getSnippet, saveSnippet } from '#core/snippets/snippet-store.host.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';

let host: TestDatabase;

beforeAll(async () => {
  // Whatever module is asked for is found, and gives null as the type of a private key. So the
  // rows can use plain words as keys.
  const modules = { find: () => ({ privateKeyTypeForSave: async () => null }) } as unknown as ModuleRegistry;
  host = await startTestDatabase(undefined, { modules });
});

afterAll(() => host.remove());

interface Form<Input> {
  save: (input: Input, opened?: Opened<Input>) => Promise<unknown>;
  remove: (id: string) => Promise<void>;
  read: (id: string) => Promise<unknown>;
  opened: Input;
  /** What another device changes while the form is open. */
  theirs: Partial<Input>;
  /** A field of the same. */
  mine: Partial<Input>;
}

/**
 * Returns its argument. It is there for inference: each row is checked against the input of its
 * own store before the table is cast to `Form<any>`.
 */
const form = <Input extends { id?: string | undefined; name: string }>(of: Form<Input>) => of;
/**
 * The test puts the id from the first save in place of 'a' wherever it uses the record.
 */
const common = { id: 'a', name: 'old' };

test.each([
  [
    'host',
    form({
      save: saveHost,
      remove: deleteHost,
      // Secrets have a getter of their own. Joined in, they let the test compare the password as
      // well.
      read: async (id) => ({ ...(await getHost(id)), ...(await getHostSecrets(id)) }),
      opened: {
        ...common,
        address: '10.0.0.1',
        port: 22,
        authMode: 'manual',
        username: 'root',
        password: 'pw',
        otpEnabled: true,
        otpSecret: 'seed',
        environment: { KEY: 'precious' },
      },
      theirs: { address: '10.88.0.1', environment: { KEY: 'precious', LANG: 'C' } },
      mine: { password: 'mine', address: '10.0.0.1' },
    }),
  ],
  [
    'credential',
    form({
      save: saveCredential,
      remove: deleteCredential,
      read: async (id) => ({ ...(await getCredential(id)), ...(await getCredentialSecrets(id)) }),
      opened: { ...common, username: 'me', authType: 'privateKey', privateKey: 'key', passphrase: 'pass' },
      theirs: { username: 'you', privateKey: 'new', passphrase: 'secret' },
      mine: { privateKey: 'mine' },
    }),
  ],
  [
    'proxy',
    form({
      save: saveNetworkProxy,
      remove: deleteNetworkProxy,
      read: getNetworkProxy,
      opened: { ...common, type: 'http', address: 'p', port: 8080, username: 'me', password: 'pw' },
      theirs: { port: 3128, password: 'new' },
      mine: { password: 'mine' },
    }),
  ],
  [
    'snippet',
    form({
      save: saveSnippet,
      remove: deleteSnippet,
      read: getSnippet,
      opened: { ...common, content: 'df' },
      theirs: { content: 'df -h' },
      mine: { content: 'df -i' },
    }),
  ],
  [
    'port forward',
    form({
      save: savePortForward,
      remove: deletePortForward,
      read: getPortForward,
      opened: { ...common, type: 'local', hostId: 'h', localPort: 0, remoteHost: 'web', remotePort: 80 },
      theirs: { type: 'remote', remotePort: 443 },
      mine: { remotePort: 8080 },
    }),
  ],
  // biome-ignore lint/suspicious/noExplicitAny: each form has an input of its own.
] as [string, Form<any>][])(
  'the open form of a %s takes nothing back unasked',
  async (_, { save, remove, read, opened, theirs, mine }) => {
    // What has no id yet gets one.
    const { id } = (await save({ ...opened, id: undefined })) as { id: string };
    const stored = (await read(id)) as typeof opened;
    const saveForm = (changes: object, winner: Opened<unknown>['winner'] = null) =>
      save({ ...opened, ...changes, id }, { content: { ...opened, id }, record: stored, winner });
    // Both handlers belong to one `then`, so the failure thrown when a save succeeds rejects the
    // promise instead of passing for the conflict.
    const conflictOf = (changes: object): Promise<EditConflict> =>
      saveForm(changes).then(
        () => expect.unreachable('Nobody was asked.'),
        (error) => error,
      );

    await save({ ...opened, ...theirs, id });
    // The form still holds the old values of what `theirs` changed. Only the name differs from
    // `content`, so nobody has to be asked.
    await saveForm({ name: 'mine' });
    expect(await read(id)).toMatchObject({ ...opened, ...theirs, name: 'mine', id });

    const conflict = await conflictOf(mine);
    expect(conflict).toBeInstanceOf(EditConflict);
    expect(conflict.isDeleted).toBe(false);
    await saveForm(mine, { of: conflict.id, side: 'theirs' });
    expect(await read(id)).toMatchObject({ ...theirs, id });
    // The same conflict id serves twice: choosing theirs left those stored values as they were, so
    // the differences still match the ones shown.
    await saveForm(mine, { of: conflict.id, side: 'mine' });
    expect(await read(id)).toMatchObject({ ...mine, id });

    await remove(id);
    // The deletion is a difference not shown before, so it needs a new conflict with its own id.
    const { id: of, isDeleted } = await conflictOf(mine);
    expect(isDeleted).toBe(true);
    await saveForm(mine, { of, side: 'mine' });
    expect(await read(id)).toMatchObject({ ...opened, ...mine, id });
  },
);

test('groups keep the name or the place that came meanwhile', async () => {
  const [{ id }, { id: parentId }] = [await createHostGroup('old'), await createHostGroup('parent')];
  const opened = { name: 'old', parentId: '' };
  await updateHostGroup(id, { name: 'theirs', parentId: '' });
  // The name is 'old' both as opened and as edited, so the stored 'theirs' stays while the new
  // parent is taken.
  await updateHostGroup(id, { name: 'old', parentId }, shownLive(opened));
  expect(await listHostGroups()).toEqual([
    { id: parentId, name: 'parent', children: [{ id, name: 'theirs' }] },
  ]);
  const group = await createSnippetGroup('old');
  await updateSnippetGroup(group.id, { name: 'theirs' });
  await updateSnippetGroup(group.id, { name: 'old' }, shownLive(group));
  expect(await listSnippetGroups()).toMatchObject([{ name: 'theirs' }]);
});
