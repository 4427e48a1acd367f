/*
 * Runs the group changes on a test database and reads the results back through the listing
 * functions. The tests share one database, and the reset before each of them, to no hosts and a
 * fixed tree, keeps them apart. They compare paths, error codes and the order of the hosts.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Database } from '#contract/platform/database.ts';
import { setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { startTestDatabase, type TestDatabase } from '#host/database/test-database.ts';
import { ensureRootHostGroup } from './host-group-records.ts';
import {
  createHostGroup,
  deleteHostGroup,
  listHostGroups,
  updateHostGroup,
} from './host-group-store.host.ts';
import { flattenHostGroupsToArray } from './host-group-tree.ts';
import { listHosts, saveHost } from './host-store.host.ts';
import { replaceHosts } from './synced-hosts.ts';

let host: TestDatabase;
let database: Database;

beforeAll(async () => {
  host = await startTestDatabase();
  database = await openVelmoraDatabase();
});

/**
 * Three levels deep, so that checks on descendants reach past direct children. The blank name of
 * "old" adds nothing to its path, which is why it shows up as "2 Ops/DB", with the path of its
 * parent.
 */
const tree = [
  { id: 'ops', name: 'Ops', children: [{ id: 'db', name: 'DB', children: [{ id: 'old', name: ' ' }] }] },
  { id: 'lab', name: 'Lab' },
];

beforeEach(async () => {
  await database.transaction((handle) => replaceHosts(handle, []));
  // Stored directly, because `createHostGroup` makes its own ids and refuses a blank name.
  await setJSONValue(database, 'host_groups', tree);
});

afterAll(() => host.remove());

const paths = async () =>
  flattenHostGroupsToArray(await listHostGroups()).map(({ path, depth }) => `${depth} ${path}`);

test('groups keep their place unless they get another parent', async () => {
  expect(await paths()).toEqual(['0 Ops', '1 Ops/DB', '2 Ops/DB', '0 Lab']);
  await updateHostGroup('ops', { name: ' Operations ', parentId: '' });
  // "DB" is free at the top level, as the other one is below "Ops". Two lines on, that one moves
  // in here and takes "old" along, which gives "1 DB/DB" and "2 DB/DB".
  await updateHostGroup('lab', { name: 'DB', parentId: '' });
  await createHostGroup('Web', 'ops');
  await updateHostGroup('db', { name: 'DB', parentId: 'lab' });
  expect(await paths()).toEqual(['0 Operations', '1 Operations/Web', '0 DB', '1 DB/DB', '2 DB/DB']);
  const before = await listHostGroups();
  // The "Web" below "Operations" doesn't count, so a group is made at the root. The next call
  // finds it at index 2, behind the two older ones, and the blank name adds none: one more group
  // in all.
  expect(await ensureRootHostGroup(database, ' web ')).not.toBe('');
  expect(await ensureRootHostGroup(database, 'WEB')).toBe((await listHostGroups())[2]?.id);
  expect(await ensureRootHostGroup(database, ' ')).toBe('');
  expect(await listHostGroups()).toHaveLength(before.length + 1);
});

// Some rows break two rules at once and so fix the order of the checks: "Ops" below "gone" is told
// as a missing parent, not as a duplicate.
test.each<[string, () => Promise<unknown>]>([
  ['nameRequired', () => createHostGroup(' ', 'gone')],
  ['parentNotFound', () => createHostGroup('Ops', 'gone')],
  ['duplicateName', () => createHostGroup(' ops ')],
  ['duplicateName', () => updateHostGroup('ops', { name: 'LAB', parentId: '' })],
  ['groupNotFound', () => updateHostGroup('gone', { name: '', parentId: '' })],
  ['invalidParent', () => updateHostGroup('ops', { name: 'Ops', parentId: 'ops' })],
  ['invalidParent', () => updateHostGroup('ops', { name: 'Ops', parentId: 'old' })],
  ['destinationInvalid', () => deleteHostGroup('ops', 'db')],
  ['destinationInvalid', () => deleteHostGroup('ops', 'gone')],
])('refused with "%s", and nothing changed', async (code, change) => {
  await expect(change()).rejects.toMatchObject({ code });
  expect(await listHostGroups()).toEqual(tree);
});

test('a deleted group leaves its hosts behind those of the destination', async () => {
  const place = { address: 'a', port: 22, authMode: 'manual' } as const;
  // The ids join group and position: ops0, old1, lab2, db3 and ops4.
  for (const [name, groupId] of ['ops', 'old', 'lab', 'db', 'ops'].entries()) {
    await saveHost({ ...place, id: `${groupId}${name}`, name: `${name}`, groupId });
  }
  // Saves may fall into the same millisecond, so the row numbers give a definite order of
  // creation. Index 7 sends "ops0" behind the other moved hosts although it is the oldest.
  await database.script(`
    UPDATE hosts SET createdAt = rowid;
    UPDATE hosts SET orderIndex = 7 WHERE id = 'ops0'`);
  await deleteHostGroup('ops', 'lab');
  expect(await paths()).toEqual(['0 Lab']);
  // "lab2" keeps 0, and the moved hosts are numbered from 1 without gaps, whichever of the deleted
  // groups they come from.
  expect((await listHosts()).map(({ id, orderIndex }) => `${id} ${orderIndex}`)).toEqual([
    'lab2 0',
    'old1 1',
    'db3 2',
    'ops4 3',
    'ops0 4',
  ]);
  await deleteHostGroup('lab');
  expect((await listHosts()).every(({ groupId }) => groupId === '')).toBe(true);
});
