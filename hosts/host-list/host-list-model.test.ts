import { expect, test } from 'vitest';
import type { Host } from '#core/hosts/host.ts';
import { buildLocalHostSections, searchHostSections } from './host-list-model.ts';
import { hostConnectionLabel } from './host-target.ts';

const labels = { ungrouped: 'Ungrouped', unnamedGroup: 'Unnamed group' };
const groups = [
  {
    id: 'p',
    name: 'Production',
    children: [
      { id: 'w', name: ' Web ' },
      { id: 'd', name: 'Data' },
    ],
  },
  { id: 's', name: 'Staging' },
];
const host = (name: string, groupId: string, more: Partial<Host> = {}) =>
  ({ id: name, name, address: `${name}.example.org`, port: 22, protocol: 'ssh', groupId, ...more }) as Host;
// In the order of the store: by group id, the hosts without one first.
const hosts = [
  host('loose', ''),
  host('mysql', 'd'),
  host('lost', 'gone'),
  host('proxy', 'p', { customId: 'edge-1' }),
  host('switch', 's', { protocol: 'telnet' }),
  host('shop', 'w', { username: 'deploy' }),
];

const shown = (query: string) =>
  searchHostSections(buildLocalHostSections(hosts, groups, labels), query).map(({ title, items }) => [
    title,
    ...items.map(({ target }) => target.host.name),
  ]);

test('sections follow the group tree, hosts without a known group come last', () => {
  expect(shown('  ')).toEqual([
    ['Production', 'proxy'],
    ['Production/Web', 'shop'],
    ['Production/Data', 'mysql'],
    ['Staging', 'switch'],
    ['Ungrouped', 'loose'],
    ['Unnamed group', 'lost'],
  ]);
});

test('an IPv6 address is told apart from its port', () => {
  const labels = ['2001:db8::1', '[::1]', 'example.org'].map((address) =>
    hostConnectionLabel(host('a', '', { address, username: 'root' })),
  );
  expect(labels).toEqual(['root@[2001:db8::1]:22', 'root@[::1]:22', 'root@example.org:22']);
});

test.each([
  ['a name', 'SHOP', ['shop']],
  ['an address', 'mysql.example', ['mysql']],
  ['a user name', 'deploy', ['shop']],
  ['a custom id', 'edge-1', ['proxy']],
  ['a protocol', 'telnet', ['switch']],
  ['a group with all below it', 'production/', ['shop', 'mysql']],
  ['words from several places', 'web depl', ['shop']],
  ['nothing', 'nowhere', []],
])('the search finds %s', (_, query, names) => {
  expect(shown(query).flatMap(([, ...found]) => found)).toEqual(names);
});
