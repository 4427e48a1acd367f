import { expect, test } from 'vitest';
import type { HostSummary } from '#core/hosts/host-summaries.host.ts';
import {
  buildLocalHostPickerTargets,
  type HostPickerTarget,
  hostPickerSections,
} from './host-picker-target.ts';

const hosts = [
  { id: 'a', name: ' ', address: '127.0.0.1', port: 22, groupId: '', remark: ' spare ' },
  {
    id: 'b',
    name: 'shop',
    address: '127.0.0.2',
    port: 22,
    groupId: 'root',
    username: 'deploy',
    customId: 'edge-7',
  },
] as unknown as HostSummary[];
const group: HostPickerTarget = { kind: 'group', key: 'g', label: 'Shops', detail: '1 hosts' };
const targets = [...buildLocalHostPickerTargets(hosts, [{ id: 'root', name: 'ungrouped' }]), group];
const shown = (query: string) =>
  hostPickerSections(targets, query, { groups: 'Groups', ungrouped: 'Ungrouped' }).map(({ title, items }) => [
    title,
    ...items.map(({ label }) => label),
  ]);

test.each([
  // A group may have any name without falling together with the hosts in none.
  [
    '',
    [
      ['Groups', 'Shops'],
      ['Ungrouped', '127.0.0.1'],
      ['ungrouped', 'shop'],
    ],
  ],
  [' SPARE ', [['Ungrouped', '127.0.0.1']]],
  ['deploy@', [['ungrouped', 'shop']]],
  // Each word may stand in another text.
  ['edge-7 shop', [['ungrouped', 'shop']]],
  [
    'shop',
    [
      ['Groups', 'Shops'],
      ['ungrouped', 'shop'],
    ],
  ],
  ['nowhere', []],
])('the picker shows for "%s"', (query, sections) => {
  expect(shown(query)).toEqual(sections);
});
