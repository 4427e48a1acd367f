import { expect, test } from 'vitest';
import type { BastionAssetFacts, BastionAssetNode } from '#contract/ssh/bastion.ts';
import type { Host } from '#core/hosts/host.ts';
import type { Bastion } from '#hosts/bastion.ts';
import { buildRemoteHostListSections } from './bastion-sections.ts';
import { searchHostSections } from './host-list-model.ts';

const asset = (title: string, extra: Partial<BastionAssetFacts> = {}): BastionAssetNode => ({
  key: `key of ${title}`,
  title,
  isLeaf: true,
  extra: { network: '', username: '', remark: '', ...extra } as BastionAssetFacts,
});
const folder = (title: string, ...children: BastionAssetNode[]): BastionAssetNode => ({
  ...asset(title),
  isLeaf: false,
  children,
});

const bastion = { assetHost: ({ title }) => ({ name: title }) as Host } as Bastion;
const nodes = [
  asset('loose'),
  folder(
    'Europe',
    folder('Web', asset('shop', { network: ' 127.0.1.1:22 ', username: ' root ' })),
    asset('gate'),
  ),
  folder('Empty'),
];
const sections = buildRemoteHostListSections(nodes, bastion, {
  ungrouped: 'Ungrouped',
  unknownPlace: 'Asset',
});
const shown = (query: string) =>
  searchHostSections(sections, query).map(({ title, items }) => [
    title,
    ...items.map(({ target, connectionLabel }) => `${target.host.name}: ${connectionLabel}`),
  ]);

test('assets stand by folder, those outside of any last', () => {
  expect(shown('')).toEqual([
    ['Europe', 'gate: Asset'],
    ['Europe / Web', 'shop: root@127.0.1.1:22'],
    ['Ungrouped', 'loose: Asset'],
  ]);
});

test.each([
  ['a folder with all below it', 'EUROPE', ['Europe', 'Europe / Web']],
  ['a place', '127.0.1', ['Europe / Web']],
  ['nothing', 'ungrouped', []],
])('the search finds %s', (_, query, titles) => {
  expect(shown(query).map(([title]) => title)).toEqual(titles);
});
