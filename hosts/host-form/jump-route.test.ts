/*
 * Checks on small made-up routes which hosts are ruled out as jump hosts, and how a hop is moved.
 */
import { expect, test } from 'vitest';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import { findCircularHosts, moveJumpHostId } from './jump-route.ts';

test('a host whose way leads back to the target, or in a circle, can be no jump host', () => {
  // The mode follows from the ids: with some it is 'jump', with none 'direct'. Only the fields the
  // search reads are set, hence the cast.
  const host = (id: string, ...jumpHostIds: string[]) =>
    ({ id, connectMode: jumpHostIds.length > 0 ? 'jump' : 'direct', jumpHostIds }) as unknown as HostSummary;
  // 'gone' is not in the list and must not count as a circle. 'unused route' names the target, but
  // its mode is 'proxy', so its route is not followed.
  const hosts = [
    host('free'),
    host('over free', 'free', 'gone'),
    host('over target', 'free', 'target'),
    host('over over target', 'over target'),
    host('round', 'and round'),
    host('and round', 'round'),
    host('into the round', 'free', 'round'),
    { ...host('unused route', 'target'), connectMode: 'proxy' as const },
  ];
  const always = ['round', 'and round', 'into the round'];
  expect([...findCircularHosts(hosts, 'target')]).toEqual(['over target', 'over over target', ...always]);
  // Without a target only the circle itself and the host leading into it remain.
  expect([...findCircularHosts(hosts, undefined)]).toEqual(always);
});

test('a hop changes places with its neighbour', () => {
  expect(moveJumpHostId(['a', 'b', 'c'], 1, -1)).toEqual(['b', 'a', 'c']);
  expect(moveJumpHostId(['a', 'b', 'c'], 1, 1)).toEqual(['a', 'c', 'b']);
});
