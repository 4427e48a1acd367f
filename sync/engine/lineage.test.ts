/*
 * Checks how ancestry and decisions pass from snapshot to snapshot through `lineageFrom`, and what
 * `holds`, `reachesBeyond`, `decidedIn` and `toldLineage` conclude from the result. The long
 * chains and lists go to the limits of 500 ancestors and 300 decisions, where the order of entries
 * settles what is cut off.
 */
import { expect, test } from 'vitest';
import type { Lineage } from '#contract/ssh/sync-config.ts';
import type { SyncData } from '#contract/ssh/sync-data.ts';
import { decidedIn, holds, lineageFrom, reachesBeyond, toldLineage } from './lineage.ts';

/** What becomes of a snapshot after so many uploads. */
function after(uploads: number, start: Lineage): Lineage {
  let last = start;
  for (let upload = 1; upload <= uploads; upload++) {
    // A `Lineage` has no `exportedAt`, so it is taken off before the result becomes the next
    // parent.
    const { exportedAt, ...descent } = lineageFrom([last], upload);
    last = { id: `${start.id}-${upload}`, ...descent };
  }
  return last;
}

test('who was away for longer than the list reaches may still be among the ancestors', () => {
  const start = { id: 'start', generation: 3, ancestors: ['older'] };
  // After 499 uploads the list is exactly full: 499 ids from 'start' on, then 'older'. After 501,
  // 'start' would be entry 501 and is cut.
  const [near, far] = [after(499, start), after(501, start)];
  expect([holds(near, 'start'), reachesBeyond(near, start)]).toEqual([true, true]);
  expect([holds(far, 'start'), reachesBeyond(far, start)]).toEqual([false, true]);
  // Six ancestors don't fill the list, so an id that isn't among them is certainly no ancestor.
  expect(reachesBeyond(after(5, start), { ...start, id: 'other' })).toBe(false);
  expect(reachesBeyond(start, far)).toBe(false);
  // A merge names what both sides have had last, however long the list of one is.
  const short = after(5, { ...start, id: 'short' });
  const merged = { id: 'merged', ...lineageFrom([far, short], 1) };
  expect([holds(merged, far.id), holds(merged, short.id)]).toEqual([true, true]);
});

test('a decision is news to whoever does not come from it, also after a merge', () => {
  const parent = { id: 'start', generation: 1, ancestors: [] };
  const make = (id: string, parents: Lineage[], ...keys: string[]): Lineage => {
    const decided = keys.map((key) => ({ key, fields: [] }));
    // Each decision gets an id of its own here, and `decidedIn` compares these ids, not the keys.
    return { id, ...lineageFrom(parents, 1, {}, decided) };
  };
  const [one, other] = [make('one', [parent], 'hosts/a'), make('other', [parent], '*')];
  const keysOf = (lineages: Lineage[], others: Lineage[]) =>
    decidedIn(lineages, others).map(({ key }) => key);
  expect(keysOf([one], [other])).toEqual(['hosts/a']);
  const merged = make('merged', [one, other]);
  expect(keysOf([merged], [parent])).toEqual(['hosts/a', '*']);
  expect(keysOf([merged], [one, other])).toEqual([]);
  // Also where one side has decided more than there is room for.
  const full = make('full', [parent], ...Array.from({ length: 300 }, (_, index) => `hosts/${index}`));
  // The parents' decisions alternate, so '*' comes second of 301 and the last one of `full` drops
  // out.
  expect(keysOf([make('later', [full, other])], [full])).toEqual(['*']);
});

test('a list of ancestors that is damaged, or was copied from another snapshot, tells nothing', () => {
  const descent = lineageFrom([{ id: 'start', generation: 3, ancestors: [] }], 10);
  const snapshot = (exportedAt: number, damage = {}) =>
    ({ exportedAt, descent: { ...descent, ...damage } }) as SyncData;
  expect(toldLineage(snapshot(10))).toEqual(descent);
  expect(toldLineage(snapshot(11))).toBeNull();
  // Defaults replace undefined but not null, so `deleted: null` counts as damage, while a descent
  // without `deleted` is whole.
  for (const damage of [{ ancestors: null }, { ancestors: [5] }, { generation: '4' }, { deleted: null }])
    expect(toldLineage(snapshot(10, damage))).toBeNull();
});
