import { expect, test } from 'vitest';
import type { Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { completeWithDeleted, deletedFrom, emptyPast } from './deleted-records.ts';

const host = (id: string, updatedAt: number): SyncRecord => ({ id, name: id, updatedAt });
const library = (...hosts: SyncRecord[]): SyncData => ({ ...emptyPast, hosts });
const parent = (deleted: Lineage['deleted'] = {}): Lineage => ({
  id: 'parent',
  generation: 1,
  ancestors: [],
  deleted,
});

test('a library tells what it no longer has of all that it was made from', async () => {
  const parents = [parent({ 'hosts/old': '5', 'hosts/back': '2' }), parent({ 'hosts/old': '1' })];
  const former = [library(host('gone', 3), host('kept', 4))];
  expect(await deletedFrom(library(host('kept', 4), host('back', 6)), parents, former)).toEqual({
    'hosts/gone': expect.any(String),
    'hosts/old': '5',
  });
  // Of too many, the latest of each count.
  const many = Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`hosts/${index}`, '1']));
  const told = await deletedFrom(library(), [parent(many), parent({ 'hosts/late': '1' })], former);
  expect(told).toMatchObject({ 'hosts/gone': expect.any(String), 'hosts/late': '1' });
});

/** A merge has given it the time of another version. */
const edited = { ...host('a', 1), name: 'edited' };
const lostBefore = {
  ...library(),
  descent: { exportedAt: 0, generation: 1, ancestors: [], deleted: { 'hosts/a': '1' } },
};
const deletedAs = (record: SyncRecord) => deletedFrom(library(), [], [library(record)]);

test.each<[string, { past: SyncData[]; deleted: SyncRecord; decided?: { key: string }[] }, SyncRecord[]]>([
  ['as it was deleted', { past: [library()], deleted: host('a', 1) }, [host('a', 1)]],
  ['also without any past', { past: [], deleted: host('a', 1) }, [host('a', 1)]],
  [
    'changed since',
    { past: [library()], deleted: edited },
    [expect.objectContaining({ id: 'a', isOther: true })],
  ],
  ['brought back after the past had lost it', { past: [lostBefore], deleted: host('a', 1) }, []],
  [
    'brought back, and given up by a user who did not know of that',
    { past: [lostBefore], deleted: host('a', 1), decided: [{ key: '*' }] },
    [expect.objectContaining({ id: 'a', isOther: true })],
  ],
  [
    'the same, where only one of two pasts had lost it',
    { past: [lostBefore, library(host('a', 1))], deleted: host('a', 1), decided: [{ key: 'hosts/a' }] },
    [expect.objectContaining({ isOther: true }), expect.objectContaining({ isOther: true })],
  ],
  ['never seen there', { past: [library()], deleted: host('b', 1) }, []],
])('a record that only one side has: %s', async (_, { past, deleted, decided }, known) => {
  const owner = { data: library(host('a', 1)), deleted: {} };
  const other = { data: library(), deleted: await deletedAs(deleted), decided };
  for (const [one, two] of [
    [owner, other],
    [other, owner],
  ] as const) {
    const completed = await completeWithDeleted(past, one, two);
    expect(completed.flatMap(({ hosts }) => hosts)).toEqual(known);
  }
});
