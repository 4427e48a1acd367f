/*
 * Builds small libraries of hosts and a chain of four former snapshots, then checks which of them
 * a cloud library without lineage must come from and which records a merge may treat as unchanged
 * there. The ancestor 'theirs' has no snapshot in the chain, so nothing can be told about what
 * 'merge' brought.
 */
import { expect, test } from 'vitest';
import type { SyncData, SyncRecord } from '#contract/ssh/sync-data.ts';
import { completePast, findSeenByEarlyClient, type Past } from './early-client.ts';

/**
 * The default name follows from id and time, so two calls with the same arguments make the same
 * version; a third argument makes a rival with an equal time.
 */
const host = (id: string, updatedAt: number, name = `${id}${updatedAt}`): SyncRecord => ({
  id,
  name,
  updatedAt,
  note: '',
});

const library = (...hosts: SyncRecord[]): SyncData => ({
  version: '1',
  exportedAt: 1,
  hosts,
  credentials: [],
  hostGroups: [],
  snippets: [],
  snippetGroups: [],
  portForwards: [],
});

/**
 * The descent must repeat the library's `exportedAt` of 1, or `toldLineage` would ignore it.
 */
const past = (id: string, ancestors: string[], ...hosts: SyncRecord[]): Past => ({
  id,
  data: { ...library(...hosts), descent: { exportedAt: 1, generation: ancestors.length + 1, ancestors } },
});

/** The newest first. */
const pasts = [
  past('edit', ['merge', 'theirs', 'add', 'first'], host('a', 4), host('b', 2), host('c', 3)),
  past('merge', ['theirs', 'add', 'first'], host('a', 1), host('b', 2), host('c', 3)),
  past('add', ['first'], host('a', 1), host('b', 2)),
  past('first', [], host('a', 1)),
];

test.each([
  ['all', [host('a', 4), host('b', 2)], ['edit', 'merge', 'theirs', 'add', 'first']],
  ['what came before the merge', [host('a', 1), host('b', 2)], ['add', 'first']],
  // It comes from a snapshot that isn't known here, and which may have been made without the others.
  ['only what others have added', [host('a', 1), host('c', 3)], ['first']],
  ['another version with the same time', [host('a', 4, 'merged'), host('c', 3)], []],
  ['fewer fields', [{ id: 'b', updatedAt: 2 }], ['add', 'first']],
])('an early client that has %s has seen the snapshots that brought it', (_, hosts, seen) => {
  expect(findSeenByEarlyClient(library(...hosts), pasts)).toEqual(seen);
});

test('what an early client has in an old version was not changed there', () => {
  const cloud = library(host('a', 1), host('b', 9), host('c', 3, 'merged'));
  const [, , , first] = pasts as [Past, Past, Past, Past];
  expect(completePast(first.data, cloud, pasts).hosts).toEqual([host('a', 1)]);
  expect(completePast(null, cloud, pasts).hosts).toEqual([host('a', 1)]);
  // Hosts 'a' and 'c' stay out although former snapshots have them: the cloud's records alone are
  // looked up.
  expect(completePast(null, library(host('b', 2)), pasts).hosts).toEqual([host('b', 2)]);
});
